#include "document/road_clipboard.h"

#include <cstring>
#include <unordered_set>

#include "document/map_file.h"
#include "model/country.h"
#include "model/sign_catalogue.h"

namespace {

constexpr char kHeader[] = "korvantis-roads 1\n";
constexpr size_t kHeaderLength = sizeof(kHeader) - 1;

// --- Cutting out ---

using Ids = std::unordered_set<uint32_t>;

// Forgets whatever the node says about roads outside `roads`.
void keepOnly(Node& node, const Ids& roads) {
    const auto outside = [&](uint32_t road) { return !roads.contains(road); };
    node.bindWorld.clear();
    node.bindNode = 0;
    std::erase_if(node.banned, [&](const auto& ban) { return outside(ban.first) || outside(ban.second); });
    std::erase_if(node.links, [&](const Node::LaneLink& link) { return outside(link.fromRoad) || outside(link.toRoad); });
    std::erase_if(node.rules, [&](const auto& rule) { return outside(rule.first); });
    for (SignalPhase& phase : node.phases) std::erase_if(phase.roads, outside);
    for (SignalGroup& group : node.program.groups) std::erase_if(group.roads, outside);
    for (int i = int(node.program.detectors.size()) - 1; i >= 0; --i)
        if (outside(node.program.detectors[i].road)) node.program.removeDetector(i);
    if (node.split && outside(node.trunk)) {
        node.split = false;
        node.trunk = 0;
    }
    if (node.links.empty()) node.manualLinks = false;
}

// --- Pasting ---

// Old ids to new ones; what did not come along becomes 0.
struct NewIds {
    std::map<uint32_t, uint32_t> ids;

    void replace(uint32_t& id) const {
        const auto found = ids.find(id);
        id = found == ids.end() ? 0 : found->second;
    }
};

template <class Record>
void handOutIds(const std::vector<Record>& list, uint32_t& nextId, NewIds& renamed) {
    for (const Record& record : list)
        if (record.id != 0 && renamed.ids.emplace(record.id, nextId).second) ++nextId;
}

void renameReferences(Node& node, const NewIds& renamed) {
    renamed.replace(node.trunk);
    for (auto& [from, to] : node.banned) {
        renamed.replace(from);
        renamed.replace(to);
    }
    for (Node::LaneLink& link : node.links) {
        renamed.replace(link.fromRoad);
        renamed.replace(link.toRoad);
    }
    for (auto& [road, rule] : node.rules) renamed.replace(road);
    for (SignalPhase& phase : node.phases)
        for (uint32_t& road : phase.roads) renamed.replace(road);
    for (SignalGroup& group : node.program.groups)
        for (uint32_t& road : group.roads) renamed.replace(road);
    for (SignalDetector& detector : node.program.detectors) renamed.replace(detector.road);
}

template <class Element>
void insertElements(Network& target, std::vector<Element> Network::*list, const Network& piece, const NewIds& renamed) {
    for (Element element : piece.*list) {
        element.id = target.nextId++;
        renamed.replace(element.road);
        (target.*list).push_back(std::move(element));
    }
}

}  // namespace

Network extractRoads(const Network& source, const std::vector<uint32_t>& roadIds) {
    const Ids wanted(roadIds.begin(), roadIds.end());
    Network piece;
    Ids nodes;
    for (const Road& road : source.roads) {
        if (!wanted.contains(road.id)) continue;
        piece.roads.push_back(road);
        nodes.insert({road.a, road.b});
    }
    for (const Node& node : source.nodes) {
        if (!nodes.contains(node.id)) continue;
        keepOnly(piece.nodes.emplace_back(node), wanted);
    }

    const auto copyElements = [&](auto list) {
        for (const auto& element : source.*list)
            if (wanted.contains(element.road)) (piece.*list).push_back(element);
    };
    copyElements(&Network::signs);
    copyElements(&Network::decals);
    copyElements(&Network::piers);
    copyElements(&Network::barriers);
    copyElements(&Network::tunnels);
    copyElements(&Network::areas);

    for (const Node& node : piece.nodes) piece.nextId = std::max(piece.nextId, node.id + 1);
    for (const Road& road : piece.roads) piece.nextId = std::max(piece.nextId, road.id + 1);
    piece.country = source.country;
    piece.terrain.cell = source.terrain.cell;
    piece.terrain.originX = source.terrain.originX;
    piece.terrain.originZ = source.terrain.originZ;
    return piece;
}

glm::vec3 pieceCentre(const Network& piece) {
    glm::dvec3 sum(0);
    for (const Node& node : piece.nodes) sum += glm::dvec3(node.pos);
    return piece.nodes.empty() ? glm::vec3(0) : glm::vec3(sum / double(piece.nodes.size()));
}

std::vector<uint32_t> insertPiece(Network& target, const Network& piece, const glm::vec3& offset,
                                  std::map<uint32_t, uint32_t>* idMap) {
    if (countryProfile(piece.country).drivesLeft != countryProfile(target.country).drivesLeft) {
        Network swapped = piece;
        swapped.setCountry(target.country);
        swapped.swapDrivingSide();
        return insertPiece(target, swapped, offset, idMap);
    }
    NewIds renamed;
    handOutIds(piece.nodes, target.nextId, renamed);
    handOutIds(piece.roads, target.nextId, renamed);

    std::vector<uint32_t> inserted;
    for (Road road : piece.roads) {
        renamed.replace(road.id);
        renamed.replace(road.a);
        renamed.replace(road.b);
        for (glm::vec3& point : road.ctrl) point += offset;
        inserted.push_back(road.id);
        target.roads.push_back(std::move(road));
    }
    for (Node node : piece.nodes) {
        renamed.replace(node.id);
        node.pos += offset;
        renameReferences(node, renamed);
        target.nodes.push_back(std::move(node));
    }

    const size_t oldSigns = target.signs.size();
    insertElements(target, &Network::signs, piece, renamed);
    const bool wasMph = countryProfile(piece.country).mph, mph = countryProfile(target.country).mph;
    for (size_t i = oldSigns; i < target.signs.size(); ++i)
        target.signs[i].value = valueInUnit(target.signs[i].kind, target.signs[i].value, wasMph, mph);
    const size_t oldDecals = target.decals.size();
    insertElements(target, &Network::decals, piece, renamed);
    for (size_t i = oldDecals; i < target.decals.size(); ++i) target.decals[i].pos += offset;
    insertElements(target, &Network::piers, piece, renamed);
    insertElements(target, &Network::barriers, piece, renamed);
    insertElements(target, &Network::tunnels, piece, renamed);
    insertElements(target, &Network::areas, piece, renamed);

    target.validateSplits();
    if (idMap) *idMap = std::move(renamed.ids);
    return inserted;
}

std::string pieceToClipboard(const Network& piece) { return kHeader + networkToString(piece, -1, false); }

bool clipboardIsPiece(const char* text) { return text && std::strncmp(text, kHeader, kHeaderLength) == 0; }

bool pieceFromClipboard(const std::string& text, Network& piece) {
    return clipboardIsPiece(text.c_str()) && networkFromString(piece, text.substr(kHeaderLength), nullptr) &&
           !piece.roads.empty();
}
