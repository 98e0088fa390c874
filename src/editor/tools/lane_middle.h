#pragma once

struct Profile;

// The middle of the lane that holds a lateral position at a station; a position outside all lanes stays.
float laneMiddle(const Profile& profile, float s, float t);
