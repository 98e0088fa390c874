#pragma once
// The open map's country, which decides on which side one drives and what new roads look like.

#include <optional>
#include <string>

class Editor;

struct CountryQuestion {
    bool drivingSidePending = false;
    std::string before;  // the country that the roads are from
};

struct Profile;

// Whether its two-way lanes keep left; null when traffic runs one way.
std::optional<bool> keepsLeft(const Profile& profile);
// New roads follow the conventions of the open map: a preset wholly, other lanes in their driving side. To be called whenever
// another map, or another state of it, is shown.
void followDrivingSide(Editor& editor, const std::string& countryBefore);
void setCountry(Editor& editor, const std::string& key);
