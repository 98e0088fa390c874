#include "topology/keep_joins.h"

#include <gtest/gtest.h>

#include "document/map_file.h"
#include "model/profile.h"
#include "support/source_file.h"

// A map that is opened has its lanes lined up. Were anything left to do after an edit, they would move then.
TEST(KeepJoins, OnceIsEnough) {
    Network map;
    std::string error;
    ASSERT_TRUE(loadNetwork(map, sourceFile("samples/interchange.json"), &error)) << error;
    keepJoins(map);
    for (const Road& road : Network(map).roads) {
        Network edited = map;
        edited.setLanes(road.id, builtinProfile("Country road"));
        const std::unordered_set<uint32_t> ends{road.a, road.b};
        keepJoins(edited, &ends);
        EXPECT_TRUE(keepJoins(edited).empty()) << "after road " << road.id;
    }
}
