#include "formats/scenes/semantics_file.h"

#include "formats/output_files.h"
#include "formats/scenes/json_text.h"
#include "formats/scenes/markings.h"
#include "formats/scenes/semantics_objects.h"
#include "formats/scenes/semantics_values.h"
#include "geometry/geo_frame.h"

namespace {

using nlohmann::json;

json georeferenceJson(const GeoOrigin& origin) {
    const GeoFrame frame(origin);
    return {{"crs", frame.crsName()},
            {"proj", frame.projString()},
            {"epsg", frame.epsg()},
            {"originLatLon", {origin.lat, origin.lon}},
            {"originProjected", {frame.originE, frame.originN}},
            {"mapNorthDeg", origin.north},
            {"scale", origin.scale},
            {"height0", origin.height0},
            {"verticalDatum", vdatumName(origin.vdatum)}};
}

json classesJson() {
    json classes;
    for (int i = 0; i < kSemClassCount; ++i) {
        const SemClassInfo& info = semClass(SemClass(i));
        classes.push_back({{"name", info.name}, {"tag", info.tag}, {"color", {info.color.r, info.color.g, info.color.b}}});
    }
    return classes;
}

json materialsJson() {
    json materials;
    for (int i = 0; i < kSensorMatCount; ++i) materials.push_back(matJson(SensorMat(i)));
    return materials;
}

json laneJson(const Profile& profile, int index, float s) {
    const Lane& lane = profile.lanes[index];
    return {{"index", index},
            {"type", laneInfo(lane.type).name},
            {"direction", lane.dir},
            {"turns", unsigned(lane.turns)},
            {"width", profile.edge(index + 1, s) - profile.edge(index, s)},
            {"semantic", classJson(laneSemClass(lane.type))},
            {"material", sensorMaterial(laneSensorMat(lane.type)).name}};
}

json roadJson(const Road& road, const RoadGeo& geo) {
    const float end = geo.curve.length - geo.trimEnd, middle = (end + geo.trimStart) / 2;
    json out = {{"id", road.id}, {"from", road.a}, {"to", road.b}, {"length", end - geo.trimStart}};
    for (int i = 0; i < laneCount(road.profile); ++i) out["lanes"].push_back(laneJson(road.profile, i, middle));
    return out;
}

json points(const std::vector<glm::vec3>& line) {
    json list;
    for (const glm::vec3& p : line) list.push_back(vec(p));
    return list;
}

json turnNames(int turns) {
    json names = json::array();
    const std::pair<Turn, const char*> kinds[] = {
        {kTurnLeft, "left"}, {kTurnStraight, "straight"}, {kTurnRight, "right"}, {kTurnU, "u_turn"}};
    for (const auto& [turn, name] : kinds)
        if (turns & turn) names.push_back(name);
    return names;
}

json markingJson(const MarkingEntity& entity) {
    const MarkTag& tag = entity.tag;
    json out = {{"id", entity.id},
                {"kind", markKindName(entity.kind())},
                {"color", tag.yellow ? "yellow" : "white"},
                {"material", sensorMaterial(tag.yellow ? SensorMat::RoadPaintYellow : SensorMat::RoadPaintWhite).name},
                {"semantic", classJson(SemClass::RoadLine)},
                {"bounds", {vec(entity.boundsMin), vec(entity.boundsMax)}}};
    if (tag.pattern) out["pattern"] = markingName(Marking(tag.pattern));
    if (tag.road) {
        out["road"] = tag.road;
        out["s"] = {tag.s0, tag.s1};
    }
    if (tag.node) out["node"] = tag.node;
    if (tag.lane >= 0) out[entity.line.empty() ? "lane" : "boundary"] = tag.lane;
    if (tag.width > 0) out["width"] = tag.width;
    if (tag.dash > 0) out["dash"] = {tag.dash, tag.gap};
    if (entity.kind() == MarkKind::Arrow) out["turns"] = turnNames(tag.turns);
    if (isSymbol(entity.kind())) out["heading"] = entity.heading;
    if (!entity.line.empty()) out["line"] = points(entity.line);
    if (!entity.outline.empty()) out["outline"] = points(entity.outline);
    return out;
}

json terrainJson(const Terrain& terrain) {
    return {{"semantic", classJson(SemClass::Terrain)},
            {"material", matJson(SensorMat::Grass)},
            {"origin", {terrain.originX, terrain.originZ}},
            {"size", {(terrain.resX - 1) * terrain.cell, (terrain.resZ - 1) * terrain.cell}}};
}

json waterJson(const Terrain& terrain) {
    return {
        {"semantic", classJson(SemClass::Water)}, {"material", matJson(SensorMat::Water)}, {"present", terrain.water != nullptr}};
}

std::vector<std::pair<const Road*, const RoadGeo*>> builtRoads(const Network& map, const GeoCache& geo) {
    std::vector<std::pair<const Road*, const RoadGeo*>> roads;
    for (const Road& road : map.roads)
        if (const RoadGeo* built = geo.road(road.id)) roads.push_back({&road, built});
    return roads;
}

// The members come in the order of their names, as in every JSON file that this program writes.
void writeDocument(const Network& map, const GeoCache& geo, JsonText text) {
    const std::vector<MarkingEntity> markings = markingEntities(map, geo);
    const std::vector<PlacedObject> objects = placedObjects(map, geo);
    const auto roads = builtRoads(map, geo);

    if (!map.barriers.empty()) text.list("barriers", map.barriers.size(), [&](size_t i) { return barrierJson(map.barriers[i]); });
    text.member("classes", classesJson());
    text.member("format", "korvantis-semantics");
    text.member("frame", "Local metres: x east, y up, z south (map up = -z). Headings in degrees counter-clockwise from +x.");
    text.member("generator", "Korvantis");
    if (map.geoOrigin.set) text.member("georeference", georeferenceJson(map.geoOrigin));
    text.list("markings", markings.size(), [&](size_t i) { return markingJson(markings[i]); });
    text.member("materials", materialsJson());
    text.list("objects", objects.size(), [&](size_t i) { return objectJson(objects[i]); });
    text.list("roads", roads.size(), [&](size_t i) { return roadJson(*roads[i].first, *roads[i].second); });
    text.member("signs", signsJson(map, geo));
    text.member("terrain", terrainJson(map.terrain));
    text.member("trafficLights", trafficLightsJson(map));
    text.member("version", 1);
    text.member("water", waterJson(map.terrain));
    text.end();
}

}  // namespace

void writeSemantics(const Network& map, const GeoCache& geo, FileWriter& file) {
    const Network::IndexScope index(map);
    if (file.opened()) writeDocument(map, geo, JsonText([&](std::string_view text) { file.write(text); }, 1));
}

bool exportSemantics(const Network& map, const GeoCache& geo, const std::string& path, std::string* error) {
    OutputFiles files(path);
    writeSemantics(map, geo, files.add(path));
    return files.commit(error);
}
