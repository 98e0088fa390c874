#pragma once
// How the roads of a roundabout share its ring, for formats that have it lane by lane. Angles are in rad and grow in the
// direction of traffic. An approach has an `angle`, and of the ring on both sides what it takes: `before`, where traffic leaves
// the ring, and `after`, where it joins.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

inline constexpr double kWholeRing = 2 * std::numbers::pi;

// m of the ring beside an approach of such a width. To the inner lanes the way is longer.
inline double roomOnRing(double approachWidth, bool traffic, double ringWidth, int ringLanes) {
    constexpr double kRoomBeside = 3, kNoTraffic = 1;  // m
    return traffic ? approachWidth / 2 + kRoomBeside + ringWidth * (ringLanes - 1) / ringLanes : kNoTraffic;
}

// How far it is from one approach to the next.
template <class Approach>
double gapAfter(const std::vector<Approach>& approaches, size_t i) {
    const double gap = std::fmod(approaches[(i + 1) % approaches.size()].angle - approaches[i].angle, kWholeRing);
    return gap < 0 ? gap + kWholeRing : gap;
}

// Roads that lie on one another are spread a little, and neighbours that would overlap make do with the room between them.
// `approaches` come in the order of their angles.
template <class Approach>
void shareRing(std::vector<Approach>& approaches) {
    constexpr double kLeastGap = 0.05, kRingLeft = 0.08;  // rad between two approaches, and of ring without either
    for (size_t i = 1; i < approaches.size(); ++i)
        approaches[i].angle = std::max(approaches[i].angle, approaches[i - 1].angle + kLeastGap);
    double next = approaches.front().angle + kWholeRing;  // the last approach is followed by the first
    for (size_t i = approaches.size(); --i > 0; next = approaches[i].angle)
        approaches[i].angle = std::min(approaches[i].angle, next - kLeastGap);

    for (size_t i = 0; i < approaches.size(); ++i) {
        Approach &a = approaches[i], &b = approaches[(i + 1) % approaches.size()];
        const double gap = gapAfter(approaches, i);
        const double share = std::min(1.0, std::max(gap - kRingLeft, gap / 2) / (a.after + b.before));
        a.after *= share;
        b.before *= share;
    }
}
