#pragma once

#include "model/vocabulary.h"

struct Profile;

// Where a marking lies that is put down at a lateral position of a station: in the middle of its lane, or of the carriageway that
// it crosses. A position outside all lanes stays.
float decalPlace(const Profile& profile, DecalKind kind, float s, float t);
