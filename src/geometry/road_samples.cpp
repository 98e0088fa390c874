// Where along a road its cross-section is taken, and how wide its lanes are there.

#include <algorithm>
#include <glm/common.hpp>

#include "geometry/road_mesh.h"
#include "model/carriageway.h"

namespace {

constexpr float kSame = 0.005f;  // m, nearer samples are one

// The curve's samples between two stations, with exact ones at both.
std::vector<CurveSample> rangeSamples(const Curve& curve, float s0, float s1) {
    std::vector<CurveSample> samples{curve.at(s0)};
    for (const CurveSample& sample : curve.samples)
        if (sample.s > s0 + kSame && sample.s < s1 - kSame) samples.push_back(sample);
    samples.push_back(curve.at(s1));
    return samples;
}

}  // namespace

std::vector<CurveSample> roadSamples(const Curve& curve, const Profile& profile, float s0, float s1) {
    constexpr float kNearNext = 0.3f;  // m
    constexpr int kMostBetween = 100;  // curve samples lie closer, but for damaged maps
    std::vector<CurveSample> samples = rangeSamples(curve, s0, s1);
    const std::vector<float> stations = profile.shaped() ? profile.shapeStations() : std::vector<float>();
    if (stations.size() < 2) return samples;

    std::vector<CurveSample> finer;  // one every metre where the cross-section changes
    for (size_t k = 0; k < samples.size(); ++k) {
        const float from = samples[k].s;
        finer.push_back(samples[k]);
        if (k + 1 == samples.size() || stations.front() >= samples[k + 1].s || stations.back() <= from) continue;
        for (int m = 1; m <= kMostBetween && from + m < samples[k + 1].s - kNearNext; ++m) finer.push_back(curve.at(from + m));
    }
    return finer;
}

namespace {

// Adds samples where sidewalks begin, have their full width or change it.
void sampleTapers(RoadBuild& build) {
    std::vector<float> stations;
    for (const float bare : {build.s0 + build.bareA.x, build.s0 + build.bareA.y, build.s1 - build.bareB.x - kSidewalkTaper,
                             build.s1 - build.bareB.y - kSidewalkTaper})
        stations.insert(stations.end(), {bare, bare + kSidewalkTaper});
    for (const SidewalkRoom& room : *build.sidewalks) stations.push_back(room.s);
    std::sort(stations.begin(), stations.end());

    std::vector<CurveSample> samples;
    auto next = stations.begin();
    for (const CurveSample& sample : build.samples) {
        for (; next != stations.end() && *next < sample.s - kSame; ++next)
            if (!samples.empty() && *next > samples.back().s + kSame) samples.push_back(build.curve.at(*next));
        samples.push_back(sample);
    }
    build.samples = std::move(samples);
}

// Draws the edges of the raised lanes beside the carriageway in towards it.
void narrowSidewalks(const std::vector<Lane>& lanes, const glm::vec2& share, Offsets& edges) {
    const LaneRange paved = pavedLanes(lanes);
    if (paved.empty()) return;
    const float left = edges[paved.first], right = edges[paved.last];
    for (int i = 0; i < paved.first; ++i) edges[i] = left + (edges[i] - left) * share.x;
    for (size_t i = paved.last + 1; i < edges.size(); ++i) edges[i] = right + (edges[i] - right) * share.y;
}

Profile sectionOf(const RoadBuild& build, size_t sample) {
    Profile section = build.road.profile.at(build.samples[sample].s);
    for (int i = 0; i < build.lanes; ++i) section.lanes[i].width = build.edges[i + 1][sample] - build.edges[i][sample];
    section.offset = (build.edges.front()[sample] + build.edges.back()[sample]) / 2;
    return section;
}

}  // namespace

glm::vec2 RoadBuild::sidewalksAt(float s) const {
    const auto share = [&](float fromA, float fromB) {
        const float started = fromA > 0 ? s - s0 - fromA : kSidewalkTaper, left = fromB > 0 ? s1 - s - fromB : kSidewalkTaper;
        return std::clamp(std::min(started, left) / kSidewalkTaper, 0.f, 1.f);
    };
    const glm::vec2 free{share(bareA.x, bareB.x), share(bareA.y, bareB.y)};
    if (!sidewalks || sidewalks->empty()) return free;
    const auto next = std::lower_bound(sidewalks->begin(), sidewalks->end(), s,
                                       [](const SidewalkRoom& room, float station) { return room.s < station; });
    if (next == sidewalks->begin()) return glm::min(free, next->share);
    if (next == sidewalks->end()) return glm::min(free, next[-1].share);
    return glm::min(free, glm::mix(next[-1].share, next->share, (s - next[-1].s) / (next->s - next[-1].s)));
}

void sampleRoad(RoadBuild& build, const RoadGeo& entry) {
    const Profile& profile = build.road.profile;
    build.samples = roadSamples(build.curve, profile, build.s0, build.s1);
    build.bareA = entry.bareStart;
    build.bareB = entry.bareEnd;
    build.sidewalks = &entry.sidewalks;
    const bool bare = build.bareA != glm::vec2(0) || build.bareB != glm::vec2(0) || !entry.sidewalks.empty();
    if (bare) sampleTapers(build);

    build.edges.assign(build.lanes + 1, Offsets(build.samples.size()));
    Offsets edges;
    for (size_t k = 0; k < build.samples.size(); ++k) {
        edgesAt(profile, build.samples[k].s, edges);
        if (bare) narrowSidewalks(profile.lanes, build.sidewalksAt(build.samples[k].s), edges);
        for (int i = 0; i <= build.lanes; ++i) build.edges[i][k] = edges[i];
    }
    build.sectionA = bare ? sectionOf(build, 0) : profile.at(build.s0);
    build.sectionB = bare ? sectionOf(build, build.samples.size() - 1) : profile.at(build.s1);
}
