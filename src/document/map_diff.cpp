#include "document/map_diff.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "document/json_fields.h"
#include "document/map_json.h"
#include "document/scenario_json.h"

namespace {

using Kind = MapChange::Kind;

constexpr const char* kKindNames[] = {"added", "removed", "changed"};
constexpr float kPathStep = 4;  // m between the points of a road's path
constexpr size_t kSummaryParts = 3;

struct Section {
    const char* key;
    const char* category;
};
constexpr Section kSections[] = {
    {"nodes", "junction"},   {"roads", "road"}, {"signs", "sign"},     {"decals", "marking"}, {"piers", "pier"},
    {"barriers", "barrier"}, {"areas", "area"}, {"tunnels", "tunnel"}, {"props", "prop"},
};

// What the user calls the change of a key. A key without a row is called by its own name.
using Words = std::map<std::string_view, const char*>;
const Words kRoadWords = {
    {"a", "connections"},
    {"b", "connections"},
    {"ctrl", "shape"},
    {"offA", "shape"},
    {"offB", "shape"},
    {"profile", "lanes"},
    {"lightsLeft", "street lights"},
    {"lightsRight", "street lights"},
    {"lightSpacing", "street lights"},
    {"lightModel", "street lights"},
    {"treesLeft", "trees"},
    {"treesRight", "trees"},
    {"treeSpacing", "trees"},
    {"treeModel", "trees"},
    {"crosswalkA", "crossings"},
    {"crosswalkB", "crossings"},
    {"stopLineA", "stop lines"},
    {"stopLineB", "stop lines"},
    {"arrows", "arrows"},
    {"bankMode", "banking"},
    {"bank", "banking"},
    {"bankMax", "banking"},
};
const Words kNodeWords = {
    {"pos", "moved"},
    {"control", "control"},
    {"phases", "signals"},
    {"program", "signals"},
    {"signalOffset", "signals"},
    {"banned", "allowed movements"},
    {"manualLinks", "lane connections"},
    {"links", "lane connections"},
    {"rules", "who gives way"},
    {"cornerRadius", "corners"},
    {"roundaboutRadius", "roundabout"},
    {"islandRadius", "roundabout"},
};
const Words kElementWords = {
    {"s", "moved"}, {"s0", "moved"}, {"s1", "moved"}, {"pos", "moved"}, {"pts", "moved"}, {"lateral", "moved"},
};

const Words& wordsFor(std::string_view category) {
    return category == "road" ? kRoadWords : category == "junction" ? kNodeWords : kElementWords;
}

std::string fieldsChanged(std::string_view category, const json& older, const json& newer) {
    const Words& words = wordsFor(category);
    std::set<std::string> changed;
    const auto compare = [&](const json& from, const json& to) {
        for (const auto& [key, value] : from.items()) {
            if (to.contains(key) && to[key] == value) continue;
            const auto word = words.find(key);
            changed.insert(word == words.end() ? key : word->second);
        }
    };
    compare(older, newer);
    compare(newer, older);

    std::string list;
    for (const std::string& word : changed) list += (list.empty() ? "" : ", ") + word;
    return list;
}

std::vector<glm::vec3> pathOf(const Network& map, uint32_t id) {
    std::vector<glm::vec3> path;
    const Road* road = map.road(id);
    if (!road) return path;
    const Curve curve = map.roadCurve(*road);
    for (int i = 0; i * kPathStep < curve.length; ++i) path.push_back(curve.at(i * kPathStep).pos);
    path.push_back(curve.at(curve.length).pos);
    return path;
}

// Where an element lies: on its road, else at its own place.
glm::vec3 placeOf(const Network& map, const json& element, const Road* itself) {
    const Road* road = itself;
    if (!road && element.contains("road")) road = map.road(element["road"].get<uint32_t>());
    if (road) {
        const Curve curve = map.roadCurve(*road);
        return curve.at(!itself && element.contains("s") ? element["s"].get<float>() : curve.length / 2).pos;
    }
    return element.contains("pos") ? toVec3(element["pos"]) : glm::vec3(0);
}

MapChange changeOf(const Network& map, const Section& section, Kind kind, const json& element) {
    MapChange change;
    change.kind = kind;
    change.category = section.category;
    change.id = element["id"].get<uint32_t>();
    const bool isRoad = change.category == "road";
    change.pos = placeOf(map, element, isRoad ? map.road(change.id) : nullptr);
    if (isRoad) change.path = pathOf(map, change.id);
    return change;
}

using Elements = std::map<uint32_t, const json*>;

Elements byId(const json& document, const Section& section) {
    Elements elements;
    for (const json& element : document[section.key]) elements[element["id"].get<uint32_t>()] = &element;
    return elements;
}

// Both maps as documents, and what was found so far.
struct Comparison {
    const Network &older, &newer;
    const json olderDocument, newerDocument;
    std::vector<MapChange> changes;
    std::unordered_set<uint32_t> movedNodes;

    Comparison(const Network& older, const Network& newer)
        : older(older), newer(newer), olderDocument(networkToJson(older, false)), newerDocument(networkToJson(newer, false)) {}
};

void addNewAndChanged(Comparison& c, const Section& section, const Elements& before, const Elements& after) {
    const Network::IndexScope index(c.newer);
    for (const auto& [id, element] : after) {
        const auto old = before.find(id);
        if (old == before.end()) {
            c.changes.push_back(changeOf(c.newer, section, Kind::Added, *element));
        } else if (*old->second != *element) {
            MapChange& change = c.changes.emplace_back(changeOf(c.newer, section, Kind::Changed, *element));
            change.detail = fieldsChanged(section.category, *old->second, *element);
            if (&section == &kSections[0] && (*old->second)["pos"] != (*element)["pos"]) c.movedNodes.insert(id);
        }
    }
}

void addRemoved(Comparison& c, const Section& section, const Elements& before, const Elements& after) {
    const Network::IndexScope index(c.older);
    for (const auto& [id, element] : before)
        if (!after.contains(id)) c.changes.push_back(changeOf(c.older, section, Kind::Removed, *element));
}

// Nodes where roads only go on are points to the user.
void namePoints(const Network& map, bool removed, std::vector<MapChange>& changes) {
    const Network::IndexScope index(map);
    for (MapChange& change : changes) {
        if (change.category != "junction" || (change.kind == Kind::Removed) != removed) continue;
        const Node* node = map.node(change.id);
        if (node && !node->isIntersection(map)) change.category = "point";
    }
}

// A road changes its shape with its end nodes, though nothing in its own record does.
void addBentRoads(Comparison& c) {
    if (c.movedNodes.empty()) return;
    std::unordered_map<uint32_t, size_t> roadChanges;
    for (size_t i = 0; i < c.changes.size(); ++i)
        if (c.changes[i].category == "road") roadChanges[c.changes[i].id] = i;

    const Network::IndexScope index(c.newer);
    for (const Road& road : c.newer.roads) {
        if (!c.movedNodes.contains(road.a) && !c.movedNodes.contains(road.b)) continue;
        if (const auto known = roadChanges.find(road.id); known != roadChanges.end()) {
            MapChange& change = c.changes[known->second];
            if (change.kind == Kind::Changed && change.detail.find("shape") == std::string::npos)
                change.detail += change.detail.empty() ? "shape" : ", shape";
        } else if (c.older.road(road.id)) {
            MapChange change{
                .kind = Kind::Changed, .category = "road", .id = road.id, .detail = "shape", .path = pathOf(c.newer, road.id)};
            change.pos = change.path[change.path.size() / 2];
            c.changes.push_back(std::move(change));
        }
    }
}

std::map<std::string, std::string> fingerprintsByName(const Network& map) {
    std::map<std::string, std::string> fingerprints;
    for (const Scenario& scenario : map.scenarios) fingerprints[scenario.name] = scenarioFingerprint(scenario);
    return fingerprints;
}

void addScenarios(Comparison& c) {
    const auto before = fingerprintsByName(c.older), after = fingerprintsByName(c.newer);
    const auto add = [&](Kind kind, const std::string& name) {
        c.changes.push_back({.kind = kind, .category = "scenario", .detail = name, .path = {}});
    };
    for (const auto& [name, fingerprint] : after) {
        const auto old = before.find(name);
        if (old == before.end())
            add(Kind::Added, name);
        else if (old->second != fingerprint)
            add(Kind::Changed, name);
    }
    for (const auto& [name, fingerprint] : before)
        if (!after.contains(name)) add(Kind::Removed, name);
}

// By bytes, since a dry sample is NaN and equals nothing.
bool sameSamples(const Terrain::Samples& a, const Terrain::Samples& b) {
    if (a == b) return true;
    return a && b && a->size() == b->size() && std::memcmp(a->data(), b->data(), a->size() * sizeof(float)) == 0;
}

bool sameSettings(const json& older, const json& newer) {
    const auto same = [&](const char* key) { return member(older, key) == member(newer, key); };
    return same("geoOrigin") && same("library") && same("attribution");
}

}  // namespace

MapDiff diffNetworks(const Network& older, const Network& newer) {
    Comparison c(older, newer);
    for (const Section& section : kSections) {
        const Elements before = byId(c.olderDocument, section), after = byId(c.newerDocument, section);
        addNewAndChanged(c, section, before, after);
        addRemoved(c, section, before, after);
    }
    namePoints(older, true, c.changes);
    namePoints(newer, false, c.changes);
    addBentRoads(c);
    addScenarios(c);

    MapDiff diff;
    diff.changes = std::move(c.changes);
    const Terrain &a = older.terrain, &b = newer.terrain;
    diff.terrain = a.resX != b.resX || a.resZ != b.resZ || !sameSamples(a.heights, b.heights);
    diff.water = !sameSamples(a.water, b.water);
    diff.settings = !sameSettings(c.olderDocument, c.newerDocument);
    return diff;
}

int MapDiff::count(MapChange::Kind kind, const std::string& category) const {
    return int(std::count_if(changes.begin(), changes.end(), [&](const MapChange& change) {
        return change.kind == kind && (category.empty() || change.category == category);
    }));
}

std::string MapDiff::summary() const {
    std::map<std::pair<std::string, Kind>, int> counts;
    for (const MapChange& change : changes) ++counts[{change.category, change.kind}];
    std::vector<std::pair<int, std::string>> parts;
    for (const auto& [what, count] : counts) {
        const auto& [category, kind] = what;
        const char* ending = count == 1 ? "" : category.back() == 's' ? "es" : "s";
        parts.emplace_back(count, std::to_string(count) + " " + category + ending + " " + kKindNames[int(kind)]);
    }
    std::stable_sort(parts.begin(), parts.end(), [](const auto& a, const auto& b) { return a.first > b.first; });

    std::string text;
    const auto add = [&](const std::string& part) { text += (text.empty() ? "" : ", ") + part; };
    for (size_t i = 0; i < std::min(parts.size(), kSummaryParts); ++i) add(parts[i].second);
    if (parts.size() > kSummaryParts) add("...");
    if (terrain) add("terrain");
    if (water) add("water");
    if (settings) add("map settings");
    return text.empty() ? "no change" : text;
}
