#pragma once
// The kinds of traffic signs, and where each face lies in the one texture that holds them all.

#include <glm/vec4.hpp>
#include <string>
#include <string_view>
#include <vector>

enum class SignFace : int { Octagon, GiveWay, Diamond, Round, Warning, Square, Oblong, TrafficLight };

struct SignDef {
    std::string id;  // in map files
    std::string label, category;
    std::string type, subtype;  // OpenDRIVE signal numbers; "-1" = none
    bool hasValue = false;      // shows a number, such as a speed
    SignFace faceShape = SignFace::Round;
};

const std::vector<SignDef>& signCatalogue();  // by `Sign::kind`
std::vector<int> signSpeedValues(int kind);   // that speed signs of a kind have faces for, in ascending order
// What is on offer where limits are in km/h or in mph, and the nearest of them to a speed.
std::vector<int> offeredSpeeds(int kind, bool mph);
float nearestOffered(int kind, bool mph, float speed);
float valueInUnit(int kind, float value, bool wasMph, bool mph);  // the same limit on a sign of a country with another unit
int signIndex(std::string_view id);                               // -1 when unknown
glm::vec4 signAtlasRect(int kind, float value);                   // x, y, width, height in 0..1 from the top left
// The same for a sign beside a road. The width is negative where the face is mirrored: roundabouts run the other way round there.
glm::vec4 signFaceRect(int kind, float value, bool drivesLeft);
