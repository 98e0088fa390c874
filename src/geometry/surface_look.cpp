#include "geometry/surface_look.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "geometry/barrier_mesh.h"
#include "geometry/mesh.h"

namespace {

std::vector<SurfaceLook> allLooks() {
    // Concrete and steel that are no lane.
    std::vector<SurfaceLook> looks = {
        {kMaterialConcrete, kCurbTint, "Curb", SemClass::Sidewalk, SensorMat::Concrete},
        {kMaterialConcrete, kSideTint, "Structure", SemClass::Bridge, SensorMat::Concrete},
        {kMaterialConcrete, kUnderTint, "Underside", SemClass::Bridge, SensorMat::Concrete},
        {kMaterialConcrete, kTunnelTint, "Tunnel", SemClass::Wall, SensorMat::Concrete},
        {kMaterialConcrete, kRailTint, "Rail", SemClass::RailTrack, SensorMat::GalvanizedSteel},
        {kMaterialConcrete, kSignPostTint, "Sign_post", SemClass::Pole, SensorMat::GalvanizedSteel},
    };
    for (int i = 0; i < kBarrierKindCount; ++i) {
        const BarrierKind kind = BarrierKind(i);
        std::string name = barrierInfo(kind).name;
        std::ranges::replace(name, ' ', '_');
        const BarrierTints tints = barrierTints(kind);
        for (const glm::vec3& tint : {tints.body, tints.post})
            looks.push_back({kMaterialConcrete, tint, name, barrierSemClass(kind), barrierSensorMat(kind)});
    }
    for (int i = 0; i < kLaneTypeCount; ++i) {
        const LaneType type = LaneType(i);
        const LaneInfo& lane = laneInfo(type);
        std::string name = lane.name;
        if (lane.surface == kMaterialPaved) name = lane.tint == glm::vec3(1) ? "Asphalt" : name + "_lane";
        looks.push_back({lane.surface, lane.tint, name, laneSemClass(type), laneSensorMat(type)});
    }
    return looks;
}

}  // namespace

const std::vector<SurfaceLook>& surfaceLooks() {
    static const std::vector<SurfaceLook> looks = allLooks();
    return looks;
}

const SurfaceLook* surfaceLook(int material, const glm::vec3& tint) {
    const std::vector<SurfaceLook>& looks = surfaceLooks();
    const auto found = std::ranges::find_if(
        looks, [&](const SurfaceLook& look) { return look.material == material && glm::distance(look.tint, tint) < kSameTint; });
    return found == looks.end() ? nullptr : &*found;
}
