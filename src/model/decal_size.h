#pragma once
// How large the symbols on a road are: arrows, words, crosswalks.

#include <algorithm>

#include "model/vocabulary.h"

// Width of the symbol per metre of its length.
inline float decalAspect(DecalKind kind) {
    const DecalInfo& info = decalInfo(kind);
    return info.rotated ? info.rect.w / info.rect.z : info.rect.z / info.rect.w;
}

// m along the road, of a new one: a lane may only begin there.
inline float shortestDecal(DecalKind kind) { return decalInfo(kind).length / 3; }

// m along the road, of a new crosswalk that reaches so far from kerb to kerb.
inline float crosswalkLength(float width) {
    return std::max(width / decalAspect(DecalKind::Crosswalk), shortestDecal(DecalKind::Crosswalk));
}
