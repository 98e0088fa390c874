#include "geometry/sign_mesh.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "geometry/road_mesh.h"
#include "model/catalog.h"
#include "model/country.h"
#include "model/sign_catalogue.h"

namespace {

constexpr const char* kTrafficLightModel = "traffic-light";

struct Plate {
    glm::vec3 centre;
    glm::vec3 right;  // of somebody who looks at the face
    float half;       // m, half a side
    glm::vec4 rect;   // in the atlas of sign faces
};

void signFace(MeshData& mesh, const Plate& plate, const glm::vec3& offset, const glm::vec3& normal, bool back) {
    const glm::vec3 centre = plate.centre + offset, right = plate.half * plate.right, up = plate.half * kUp;
    const glm::vec3 corners[4] = {centre - right + up, centre + right + up, centre + right - up, centre - right - up};
    const glm::vec2 uvs[4] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

    const uint32_t first = static_cast<uint32_t>(mesh.signVerts.size());
    for (int i = 0; i < 4; ++i)
        mesh.signVerts.push_back({corners[i], normal, uvs[i], plate.rect, {0, 0, 0, back ? 1 : 0}, kTintPaint});
    constexpr uint32_t kFront[6] = {0, 1, 2, 0, 2, 3}, kBack[6] = {0, 2, 1, 0, 3, 2};
    for (const uint32_t corner : back ? kBack : kFront) mesh.signIndices.push_back(first + corner);
}

}  // namespace

void buildSignGeometry(int kind, float value, const glm::vec3& pos, const glm::vec3& facing, MeshData& mesh, bool drivesLeft) {
    const auto& signs = signCatalogue();
    if (kind < 0 || kind >= static_cast<int>(signs.size())) return;
    const SignFace face = signs[kind].faceShape;
    const bool signal = face == SignFace::TrafficLight;
    // The small term gives a sign without a direction one.
    const glm::vec3 front = glm::normalize(glm::vec3(facing.x + 1e-6f, 0, facing.z));
    const glm::vec3 right(front.z, 0, -front.x);

    if (signal) {
        if (const int model = catalogIndex(kTrafficLightModel); model >= 0) {
            const float scale = catalogScale(kTrafficLightModel);
            const glm::mat4 transform(glm::vec4(-front * scale, 0), glm::vec4(kUp * scale, 0), glm::vec4(right * scale, 0),
                                      glm::vec4(pos, 1));
            mesh.instances.push_back({model, transform});
            return;
        }
    }

    const float side = signal || face == SignFace::Oblong ? 1.1f : 0.8f;
    const float height = signal ? 2.6f : 2.15f;
    box(mesh, pos - 0.05f * front, front, right, 0.035f, 0.035f, pos.y - 0.3f, pos.y + height + 0.2f * side, kSignPostTint,
        kMaterialConcrete);

    const Plate plate{pos + height * kUp, right, side / 2, signFaceRect(kind, value, drivesLeft)};
    signFace(mesh, plate, 0.012f * front, front, false);
    signFace(mesh, plate, -0.012f * front, -front, true);
}

void buildSigns(RoadBuild& build) {
    const bool drivesLeft = countryProfile(build.map.country).drivesLeft;
    for (const Sign* sign : build.items.on(build.road.id).signs) {
        const float s = std::clamp(sign->s, 0.f, build.curve.length);
        const CurveSample at = build.curve.at(s);
        const glm::vec3 foot = at.pos + sign->lateral * at.side + build.road.profile.heightAt(s, sign->lateral) * kUp;
        // A sign for traffic that travels with the road looks back along it.
        const glm::vec3 along(at.dir.x, 0, at.dir.z);
        buildSignGeometry(sign->kind, sign->value, foot, sign->facing >= 1 ? -along : along, build.mesh, drivesLeft);
    }
}
