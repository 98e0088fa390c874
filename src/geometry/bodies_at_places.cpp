#include "geometry/bodies_at_places.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <unordered_map>
#include <utility>

#include "geometry/terrain_mesh.h"
#include "model/grid_cell.h"

namespace {

// In plan. An edit of a whole town has as many as the town has roads, times their length.
class Places {
public:
    void add(const Extent& place) {
        eachCell(place, [&](uint64_t cell) {
            cells_[cell].push_back(place);
            return false;
        });
    }
    bool touches(const Extent& extent) const {
        return eachCell(extent, [&](uint64_t cell) {
            const auto found = cells_.find(cell);
            return found != cells_.end() &&
                   std::ranges::any_of(found->second, [&](const Extent& place) { return touch(extent, place); });
        });
    }

private:
    // Until `visit` returns true.
    template <class Visit>
    static bool eachCell(const Extent& extent, const Visit& visit) {
        constexpr float kCell = 32;  // m
        int left = 10'000;           // a damaged map has roads of any length
        const int x1 = gridCell(extent.max.x, kCell), z1 = gridCell(extent.max.y, kCell);
        for (int x = gridCell(extent.min.x, kCell); x <= x1; ++x)
            for (int z = gridCell(extent.min.y, kCell); z <= z1 && left-- > 0; ++z)
                if (visit(gridKey(x, z))) return true;
        return false;
    }

    std::unordered_map<uint64_t, std::vector<Extent>> cells_;
};

// Whether grass shows on a part that the ground should carry.
bool isBuried(const RoadBody& part, const Terrain& terrain) {
    const auto covers = [&](const glm::vec3& p, Lie lie) {
        return lie == Lie::OnGround && terrain.heightAt(p.x, p.z) > p.y + kGroundDrop;
    };
    const auto coversRoad = [&](const RoadSection& at) {
        return std::ranges::any_of(std::array{at.from, 0.f, at.to}, [&](float lateral) {
            const glm::vec2 p = at.middle + lateral * at.right;
            return covers({p.x, at.heightAt(lateral), p.y}, at.lie);
        });
    };
    const auto coversSlab = [&](const SlabTriangle& slab) {
        return covers((slab.corners[0] + slab.corners[1] + slab.corners[2]) / 3.f, slab.lie);
    };
    return std::ranges::any_of(part.sections, coversRoad) || std::ranges::any_of(part.triangles, coversSlab);
}

struct Part {
    Extent extent;
    bool near = false, buried = false;
};

void followBuried(std::vector<Part>& parts, Places& places) {
    std::vector<Part*> buried;
    for (Part& part : parts)
        if (part.buried && !part.near) buried.push_back(&part);
    if (buried.empty()) return;
    for (const Part& part : parts)
        if (part.near) places.add(part.extent);
    for (size_t before = 0; before != buried.size();) {
        before = buried.size();
        std::erase_if(buried, [&](Part* part) {
            part->near = places.touches(part->extent);
            if (part->near) places.add(part->extent);
            return part->near;
        });
        std::ranges::reverse(buried);  // they run on both ways
    }
}

}  // namespace

Extent extentOf(const RoadBody& body) {
    Extent extent;
    for (const RoadSection& at : body.sections)
        for (const float lateral : {at.from, at.to}) {
            const glm::vec2 p = at.middle + lateral * at.right;
            extent = {glm::min(extent.min, p), glm::max(extent.max, p)};
        }
    for (const SlabTriangle& triangle : body.triangles)
        for (const glm::vec3& corner : triangle.corners)
            extent = {glm::min(extent.min, inPlan(corner)), glm::max(extent.max, inPlan(corner))};
    return extent;
}

NearAndFar divideAtPlaces(std::vector<RoadBody> bodies, const std::vector<Extent>& places, const Terrain& terrain) {
    Places at;
    for (const Extent& place : places) at.add(place);
    std::vector<Part> parts;  // between two sections each, and then the triangles
    const auto add = [&](const RoadBody& part) {
        const Extent extent = extentOf(part);
        parts.push_back({extent, at.touches(extent), isBuried(part, terrain)});
    };
    for (const RoadBody& body : bodies) {
        for (size_t i = 0; i + 1 < body.sections.size(); ++i) add({{body.sections[i], body.sections[i + 1]}, {}});
        if (!body.triangles.empty()) add({{}, body.triangles});
    }
    followBuried(parts, at);

    NearAndFar divided;
    const auto sideOf = [&](const Part& part) -> std::vector<RoadBody>& { return part.near ? divided.near : divided.far; };
    auto part = parts.begin();
    for (RoadBody& body : bodies) {
        const std::vector<RoadSection>& sections = body.sections;
        for (size_t from = 0, to = 0; from + 1 < sections.size(); from = to) {
            const Part& first = *part;
            for (; to + 1 < sections.size() && part->near == first.near; ++part) ++to;
            sideOf(first).push_back({{sections.begin() + from, sections.begin() + to + 1}, {}});
        }
        if (!body.triangles.empty()) sideOf(*part++).push_back({{}, std::move(body.triangles)});
    }
    return divided;
}
