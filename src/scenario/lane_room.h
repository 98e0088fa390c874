#pragma once
// Lanes open, narrow and close along their road. Where has a vehicle room in one?

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "topology/lane_router.h"

// Whether traffic drives in the lane, and a car fits into it at a station.
bool roomInLane(const Profile& profile, int lane, float s);

// How far traffic can go on in a lane from a station, `dir` being +1 or -1 along the road, before it gets too narrow on its way
// to nothing: `reach` where it stays open that long, 0 where it is closed already.
float openAhead(const Profile& profile, int lane, float s, int dir, float reach);

// The next lane to a side, -1 left and +1 right along the road, that traffic drives the same way and that is open at the station.
// -1 = none.
int openLaneBeside(const Profile& profile, int lane, int side, float s);

// Whether a way through a node leads into a lane farther to the side, but not ahead. Where roads just meet and only one of them
// has a lane at the edge, the ways to and from it do.
bool stepsAside(uint8_t kind, const std::vector<glm::vec3>& path);

// How far the lanes go on that a lane leads to at its node, when they end soon: else `INFINITY`, and 0 when it leads nowhere.
float openBeyondNode(const Network& map, const GeoCache& geo, const LaneRouter& router, const LaneWay& way);
