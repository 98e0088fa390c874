/*
 * Follows copied roads along their whole way: extractRoads cuts a piece out of a network,
 * pieceToClipboard and pieceFromClipboard carry it as text, and insertPiece adds it to a network
 * under fresh ids. A piece is itself a Network, so a whole map can go straight into insertPiece.
 * The checks follow ids and indices above all, since one kept from the old map would point at
 * something else in the new one.
 */
#include "document/road_clipboard.h"

#include <gtest/gtest.h>

#include "model/sign_catalogue.h"
#include "support/maps.h"

TEST(CopiedRoads, RefersOnlyToWhatCameAlong) {
    Network map = crossingMap();
    const uint32_t west = map.roads[0].id, north = map.roads[1].id;
    Node& junction = map.nodes[0];
    junction.bindWorld = "East";
    junction.banned = {{west, north}};
    junction.manualLinks = true;
    junction.links = {{.fromRoad = west, .toRoad = north}};
    junction.rules = {{west, Node::Rule::Stop}, {north, Node::Rule::GiveWay}};
    junction.phases = {{.roads = {west, north}}};
    junction.program.groups = {{.name = "K1", .roads = {north, west}}};
    junction.program.detectors = {{.name = "D1", .road = north}, {.name = "D2", .road = west}};
    // Stages refer to detectors by index. Here 0 is D1, on the road left behind, and 7 is no
    // detector at all; 1 is D2, which moves up to index 0 once D1 is gone, so the copy must hold
    // {0}.
    junction.program.stages.emplace_back().detectors = {0, 1, 7};
    map.props.push_back({.id = map.nextId++, .model = "oak"});
    map.signs = {{.id = map.nextId++, .road = west}, {.id = map.nextId++, .road = north}};

    // A road asked for twice comes once, and an id that belongs to no road is passed over.
    const Network piece = extractRoads(map, {west, west, 4711});
    ASSERT_EQ(1u, piece.roads.size());
    ASSERT_EQ(2u, piece.nodes.size());
    EXPECT_EQ(1u, piece.signs.size());
    EXPECT_TRUE(piece.props.empty());

    const Node& copy = piece.nodes[0];
    EXPECT_TRUE(copy.bindWorld.empty() && copy.banned.empty() && copy.links.empty());
    EXPECT_FALSE(copy.manualLinks);
    EXPECT_EQ(1u, copy.rules.size());
    EXPECT_EQ(std::vector<uint32_t>{west}, copy.phases[0].roads);
    EXPECT_EQ(std::vector<uint32_t>{west}, copy.program.groups[0].roads);
    ASSERT_EQ(1u, copy.program.detectors.size());
    EXPECT_EQ("D2", copy.program.detectors[0].name);
    EXPECT_EQ(std::vector<int>{0}, copy.program.stages[0].detectors);
}

TEST(CopiedRoads, PastesUnderNewIdsThroughTheClipboard) {
    Network source;
    source.nextId = 5;
    source.addNode({0, 0, 0});
    source.addNode({10, 0, 0});
    source.addRoad(5, 6, lanesProfile({1}));
    source.roads[0].ctrl = {{5, 0, 1}};
    source.nodes[0].rules = {{7, Node::Rule::Stop}};
    source.signs = {{.id = 8, .road = 7, .s = 3, .kind = signIndex("speed_limit"), .value = 50}};

    const std::string text = pieceToClipboard(extractRoads(source, {7}));
    Network piece;
    ASSERT_TRUE(clipboardIsPiece(text.c_str()) && pieceFromClipboard(text, piece));
    EXPECT_EQ(glm::vec3(5, 0, 0), pieceCentre(piece));

    Network target;
    target.nextId = 100;
    target.country = "GB";
    std::map<uint32_t, uint32_t> ids;
    // Numbering goes on from 100: nodes 100 and 101, road 102, sign 103, which leaves nextId at
    // 104. The third argument is a shift, not a new centre: the node at x = 10 lands on (10, 2,
    // 50).
    EXPECT_EQ(std::vector<uint32_t>{102}, insertPiece(target, piece, {0, 2, 50}, &ids));
    EXPECT_EQ((std::map<uint32_t, uint32_t>{{5, 100}, {6, 101}, {7, 102}}), ids);
    EXPECT_EQ(104u, target.nextId);
    EXPECT_EQ(glm::vec3(10, 2, 50), target.node(101)->pos);
    EXPECT_EQ(glm::vec3(5, 2, 51), target.roads[0].ctrl[0]);
    EXPECT_EQ(100u, target.roads[0].a);
    EXPECT_EQ(102u, target.signs[0].road);
    // 50 km/h is about 31 mph, which becomes a round 30.
    EXPECT_EQ(30, target.signs[0].value) << "mph, as the signs of that map say";
    EXPECT_EQ(102u, target.nodes[0].rules[0].first);

    insertPiece(target, piece, {});
    EXPECT_EQ(4u, target.nodes.size());
}

TEST(CopiedRoads, IgnoresOtherTextOnTheClipboard) {
    Network piece;
    EXPECT_FALSE(clipboardIsPiece(nullptr));
    for (const char* text : {"", "korvantis-roads", "korvantis-roads 2\n{}", "korvantis-roads 1\n{}", "korvantis-roads 1\nhello"})
        EXPECT_FALSE(pieceFromClipboard(text, piece)) << text;
}

TEST(CopiedRoads, DrivesOnTheSideOfItsNewMap) {
    const Network source = crossingMap();
    Network british, german;
    british.country = "GB";
    for (Network* target : {&british, &german}) {
        insertPiece(*target, source, {});
        const std::vector<Lane>& lanes = target->roads[0].profile.lanes;
        EXPECT_EQ(lanes[1].dir, target == &british ? 1 : -1);
        EXPECT_EQ(lanes[2].dir, target == &british ? -1 : 1);
    }
}
