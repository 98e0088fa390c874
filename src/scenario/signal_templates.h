#pragma once
// Complete signal programs for a junction, to start from; and what a signal group controls.

#include <cstdint>
#include <string>
#include <vector>

#include "model/signal_program.h"
#include "topology/movements.h"

enum class SignalTemplate : int { TwoPhases, PedestrianPhase, ProtectedTurns, OneApproach, ActuatedSideRoad };
inline constexpr int kSignalTemplateCount = 5;

// Where traffic keeps left, it is the right turns that cross oncoming traffic.
const char* signalTemplateName(SignalTemplate kind, bool drivesLeft = false);
const char* signalTemplateHint(SignalTemplate kind, bool drivesLeft = false);
uint8_t turnsAcrossOncoming(const Network& map);  // `Turn` bits, U-turns among them

// `green` in s, of one main phase.
SignalProgram makeSignalProgram(const Network& map, const GeoCache& geo, uint32_t node, SignalTemplate kind, float green);

// The simple plan: green for each road that traffic arrives on, in turn.
std::vector<SignalPhase> phasePerApproach(const Network& map, const GeoCache& geo, uint32_t node);
// One phase for each pair of roads that face each other, and for each one left over.
std::vector<SignalPhase> phasePerPair(const Network& map, const GeoCache& geo, uint32_t node);

// The side that an approach comes from, "North-east"; by true north where the map has its place on Earth.
std::string approachName(const Network& map, const RoadEnd& end);

bool groupControlsMove(const SignalGroup& group, const LaneMove& move);
bool groupControlsCrossing(const SignalGroup& group, uint32_t road);
float crossingWidth(const Network& map, const std::vector<uint32_t>& roads);  // m, of the widest
inline constexpr float kWalkingSpeed = 1.2f;                                  // m/s
