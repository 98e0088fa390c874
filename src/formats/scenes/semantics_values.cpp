#include "formats/scenes/semantics_values.h"

#include <cmath>

using nlohmann::json;

json vec(const glm::vec3& v) {
    const auto rounded = [](float c) { return std::round(c * 1000) / 1000; };
    return {rounded(v.x), rounded(v.y), rounded(v.z)};
}

json classJson(SemClass value) {
    const SemClassInfo& info = semClass(value);
    return {{"class", info.name}, {"tag", info.tag}};
}

json matJson(SensorMat value) {
    const SensorMatInfo& info = sensorMaterial(value);
    json out = {{"name", info.name},
                {"albedo", {info.albedo.r, info.albedo.g, info.albedo.b}},
                {"roughness", info.roughness},
                {"metallic", info.metallic},
                {"nir905", info.nir905},
                {"radarSigma0_dB", info.radarSigma0_dB},
                {"radarClass", info.radarClass}};
    if (info.friction > 0) out["friction"] = info.friction;
    if (info.luminousIntensity_cd > 0) out["luminousIntensity_cd"] = info.luminousIntensity_cd;
    if (info.retroreflectivity > 0)
        out["retroreflectivity"] = {{"value", info.retroreflectivity}, {"unit", info.retroreflectivityUnit}};
    return out;
}
