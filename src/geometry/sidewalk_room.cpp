#include "geometry/sidewalk_room.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/carriageway.h"
#include "model/grid_cell.h"

namespace {

constexpr float kStep = 4;           // m between the places that are looked at
constexpr float kPiece = 32;         // m of road
constexpr float kMostPieces = 1e4f;  // of a road; a damaged map has roads of any length
constexpr float kHeadroom = 4;       // m; what lies higher or lower is a bridge
constexpr float kNoSidewalk = 0.01f;

uint64_t cellAt(int x, int z) { return uint64_t(uint32_t(x) ^ 0x80000000u) << 32 | (uint32_t(z) ^ 0x80000000u); }

// Cells as large as pieces can be, so that the neighbours of a piece lie in the cells around its own.
int cellOf(float v) { return gridCell(v, 96); }

bool touch(const Extent& a, const Extent& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y;
}

glm::vec2 middle(const Extent& extent) { return (extent.min + extent.max) / 2.f; }

// The station between two others that lies nearest to a place.
float nearest(const Curve& curve, float from, float to, const glm::vec2& place) {
    const auto after = [](const CurveSample& sample, float s) { return sample.s < s; };
    auto next = std::lower_bound(curve.samples.begin() + 1, curve.samples.end(), from, after);
    float best = 1e30f, station = from;
    for (; next != curve.samples.end(); ++next) {
        const glm::vec2 start = inPlan(next[-1].pos), chord = inPlan(next->pos) - start;
        const float along = glm::dot(place - start, chord) / std::max(glm::dot(chord, chord), 1e-9f);
        const float t = std::clamp(along, 0.f, 1.f);
        const glm::vec2 apart = place - start - t * chord;
        if (glm::dot(apart, apart) < best) {
            best = glm::dot(apart, apart);
            station = next[-1].s + t * (next->s - next[-1].s);
        }
        if (next->s >= to) break;
    }
    return station;
}

// Leaves out what lies on the line between its neighbours.
void thin(std::vector<SidewalkRoom>& rooms) {
    std::vector<SidewalkRoom> kept;
    for (size_t k = 0; k < rooms.size(); ++k) {
        const bool needed =
            k == 0 || k + 1 == rooms.size() || rooms[k].share != rooms[k - 1].share || rooms[k].share != rooms[k + 1].share;
        if (needed) kept.push_back(rooms[k]);
    }
    rooms = std::move(kept);
}

}  // namespace

SidewalkFinder::Section SidewalkFinder::sectionOf(const Profile& profile, float s) {
    const std::vector<float> edges = edgesAt(profile, s);
    const LaneRange paved = carriagewayLanes(profile.lanes);
    if (paved.empty()) return {edges.front(), edges.front(), edges.back(), edges.back()};
    return {edges.front(), edges[paved.first], edges[paved.last], edges.back()};
}

SidewalkFinder::Section SidewalkFinder::sectionAt(const Street& street, float s) {
    return street.road->profile.shaped() ? sectionOf(street.road->profile, s) : street.section;
}

SidewalkFinder::SidewalkFinder(const GeoCache& cache, const Network& map, const std::vector<uint32_t>& roads) {
    streets_.reserve(roads.size());
    for (const uint32_t id : roads) {
        const Road* road = map.road(id);
        const RoadGeo* geo = cache.road(id);
        if (!road || !geo || geo->curve.samples.size() < 2 || road->profile.lanes.empty()) continue;
        streets_.push_back({road, geo, sectionOf(road->profile, 0), pieces_.size(), 0});
        cut(static_cast<uint32_t>(streets_.size() - 1));
    }
    std::sort(places_.begin(), places_.end(),
              [](const Place& a, const Place& b) { return a.cell != b.cell ? a.cell < b.cell : a.piece < b.piece; });
}

// Into pieces of the road's surface.
void SidewalkFinder::cut(uint32_t index) {
    Street& street = streets_[index];
    const Curve& curve = street.geo->curve;
    const float s0 = street.geo->trimStart, s1 = curve.length - street.geo->trimEnd;
    if (!(s1 > s0)) return;
    const float reach = street.road->profile.width() / 2 + std::abs(street.road->profile.offset);
    const int count = static_cast<int>(std::ceil(std::min((s1 - s0) / kPiece, kMostPieces)));
    auto sample = curve.samples.begin();
    for (int k = 0; k < count; ++k) {
        Piece piece{index, s0 + (s1 - s0) * k / count, s0 + (s1 - s0) * (k + 1) / count, {}, 1e30f, -1e30f};
        const auto add = [&](const glm::vec3& pos) {
            piece.extent = {glm::min(piece.extent.min, inPlan(pos)), glm::max(piece.extent.max, inPlan(pos))};
            piece.low = std::min(piece.low, pos.y);
            piece.high = std::max(piece.high, pos.y);
        };
        add(curve.at(piece.from).pos);
        for (; sample != curve.samples.end() && sample->s < piece.to; ++sample)
            if (sample->s > piece.from) add(sample->pos);
        add(curve.at(piece.to).pos);
        piece.extent = {piece.extent.min - reach, piece.extent.max + reach};
        const glm::vec2 at = middle(piece.extent);
        places_.push_back({cellAt(cellOf(at.x), cellOf(at.y)), static_cast<uint32_t>(pieces_.size())});
        pieces_.push_back(piece);
    }
    street.pieces = count;
}

// On other roads, in their order.
void SidewalkFinder::neighboursOf(const Piece& piece, std::vector<const Piece*>& found) const {
    found.clear();
    const glm::vec2 at = middle(piece.extent);
    for (const int dx : {-1, 0, 1}) {
        const int x = cellOf(at.x) + dx, z = cellOf(at.y);
        const uint64_t last = cellAt(x, z + 1);
        auto place = std::lower_bound(places_.begin(), places_.end(), cellAt(x, z - 1),
                                      [](const Place& each, uint64_t cell) { return each.cell < cell; });
        for (; place != places_.end() && place->cell <= last; ++place) {
            const Piece& other = pieces_[place->piece];
            if (other.street != piece.street && touch(other.extent, piece.extent) && other.low < piece.high + kHeadroom &&
                piece.low < other.high + kHeadroom)
                found.push_back(&other);
        }
    }
    std::sort(found.begin(), found.end());
}

// m from a place at the kerb outwards (to the right: 1, left: -1) that a neighbour leaves free. Between two sidewalks each gets
// half.
float SidewalkFinder::roomBeside(const Road& road, const CurveSample& frame, float kerb, float outwards, const Street& other,
                                 const Piece& piece) {
    constexpr float kAll = 1e9f;
    constexpr float kAhead = 0.3f;      // m
    constexpr float kInside = 0.2f;     // m into a carriageway; less is a neighbour that goes on from this road
    constexpr float kAlongside = 0.7f;  // cosine; roads that meet at a larger angle have a junction for that
    const glm::vec3 place = frame.pos + frame.side * kerb;
    const float s = nearest(other.geo->curve, piece.from, piece.to, inPlan(place));
    const CurveSample at = other.geo->curve.at(s);
    // What lies ahead of a road's end, or of the piece, is not beside it, and neither is a road that goes on from its end.
    const float ahead = std::abs(glm::dot(inPlan(place - at.pos), inPlan(at.dir)));
    const auto meets = [&](uint32_t node) { return node == road.a || node == road.b; };
    if (ahead > kAhead || (s < other.geo->trimStart + kAhead && meets(other.road->a)) ||
        (s > other.geo->curve.length - other.geo->trimEnd - kAhead && meets(other.road->b)))
        return kAll;
    const float alongside = glm::dot(inPlan(at.side), inPlan(frame.side));
    if (std::abs(at.pos.y - place.y) > kHeadroom || std::abs(alongside) < kAlongside) return kAll;

    const Section section = sectionAt(other, s);
    const float t = glm::dot(inPlan(place - at.pos), inPlan(at.side));
    if (t > section.kerbLeft + kInside && t < section.kerbRight - kInside) return 0;
    const bool onLeft = t < (section.kerbLeft + section.kerbRight) / 2;
    if (alongside * outwards * (onLeft ? 1 : -1) <= 0) return kAll;  // it lies on the road's other side
    const float gap = std::max(0.f, onLeft ? section.kerbLeft - t : t - section.kerbRight);
    const float theirs = onLeft ? section.kerbLeft - section.left : section.right - section.kerbRight;
    return std::max(gap / 2, gap - theirs);
}

std::vector<SidewalkRoom> SidewalkFinder::roomOn(uint32_t road) const {
    constexpr float kNarrowest = 0.3f;  // m, of a sidewalk
    const auto street = std::lower_bound(streets_.begin(), streets_.end(), road,
                                         [](const Street& each, uint32_t id) { return each.road->id < id; });
    if (street == streets_.end() || street->road->id != road) return {};
    const std::vector<Lane>& lanes = street->road->profile.lanes;
    if (lanes.front().height < kRaisedLaneHeight && lanes.back().height < kRaisedLaneHeight) return {};

    std::vector<SidewalkRoom> rooms;
    std::vector<const Piece*> neighbours;
    bool narrowed = false;
    for (size_t p = 0; p < street->pieces; ++p) {
        const Piece& piece = pieces_[street->firstPiece + p];
        neighboursOf(piece, neighbours);
        const int steps = neighbours.empty() ? 1 : static_cast<int>(std::ceil((piece.to - piece.from) / kStep));
        for (int k = p == 0 ? 0 : 1; k <= steps; ++k) {
            SidewalkRoom room{piece.from + (piece.to - piece.from) * k / steps, glm::vec2(1)};
            if (!neighbours.empty()) {
                const CurveSample frame = street->geo->curve.at(room.s);
                const Section section = sectionAt(*street, room.s);
                for (const int side : {0, 1}) {
                    const float kerb = side ? section.kerbRight : section.kerbLeft;
                    const float width = side ? section.right - kerb : kerb - section.left;
                    if (width < kNoSidewalk) continue;
                    float free = width;
                    for (const Piece* other : neighbours)
                        free = std::min(
                            free, roomBeside(*street->road, frame, kerb, side ? 1.f : -1.f, streets_[other->street], *other));
                    room.share[side] = free < std::min(width, kNarrowest) ? 0 : free / width;
                    narrowed |= room.share[side] < 1;
                }
            }
            rooms.push_back(room);
        }
    }
    if (!narrowed) return {};
    // The surface of a junction meets whole sidewalks.
    const auto meetsAll = [](EndKind kind) { return kind == EndKind::Junction || kind == EndKind::Transition; };
    if (meetsAll(street->geo->kindStart)) rooms.front().share = glm::vec2(1);
    if (meetsAll(street->geo->kindEnd)) rooms.back().share = glm::vec2(1);
    thin(rooms);
    return rooms;
}
