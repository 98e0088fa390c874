#pragma once
// The map document as JSON values, one function pair per kind of record. Private to this folder: others use map_file.h.
//
// Readers throw an exception with one sentence where a record cannot be read.

#include <nlohmann/json_fwd.hpp>
#include <string>

#include "document/map_file.h"
#include "model/network.h"

// Whether it has any of a map's keys, or none at all. "version" and the names of other formats stand in other files, too.
bool mayBeMap(const nlohmann::json& document);

// The whole document. The terrain's height and water arrays are most of a map's size and can be left out.
nlohmann::json networkToJson(const Network& map, bool withTerrainArrays);
// Leaves `target` on failure. On success `error` is set only where something was left out: damaged arrays of the terrain, or what
// a newer version may have written.
bool networkFromJson(Network& target, const nlohmann::json& document, std::string* error, DuplicateIds* shared = nullptr);

// The text of a document, which never fails: bytes that are no UTF-8 become replacement characters.
std::string textOf(const nlohmann::json& document, int indent);

nlohmann::json nodeToJson(const Node& node);
Node nodeFromJson(const nlohmann::json& in);

nlohmann::json roadToJson(const Road& road);
Road roadFromJson(const nlohmann::json& in);

nlohmann::json profileToJson(const Profile& profile);
Profile profileFromJson(const nlohmann::json& in);

nlohmann::json scenarioToJson(const Scenario& scenario);
Scenario scenarioFromJson(const nlohmann::json& in);

nlohmann::json pointJson(const ScenarioPoint& point);
ScenarioPoint pointFromJson(const nlohmann::json& in);

nlohmann::json elementToJson(const Sign& sign);
nlohmann::json elementToJson(const Decal& decal);
nlohmann::json elementToJson(const Pier& pier);
nlohmann::json elementToJson(const Barrier& barrier);
nlohmann::json elementToJson(const Area& area);
nlohmann::json elementToJson(const Tunnel& tunnel);
nlohmann::json elementToJson(const Prop& prop);

// The lists of all these, and the routes.
void elementsToJson(const Network& map, nlohmann::json& document);
void elementsFromJson(const nlohmann::json& document, Network& map);

nlohmann::json terrainToJson(const Terrain& terrain, bool withArrays);
Terrain terrainFromJson(const nlohmann::json& in);
// Which of the arrays in the file did not make it into the terrain, as a sentence; empty when none is lost.
std::string lostSamples(const nlohmann::json& in, const Terrain& read);
