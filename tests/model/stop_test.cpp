#include "model/stop.h"

#include <gtest/gtest.h>

// A preview that is worked out within a longer work, and can be stopped by itself.
TEST(StopScope, TheOuterOneStillStopsAfterAnInnerOne) {
    const std::atomic<bool> closed = true, open = false;
    {
        const StopScope outer(closed);
        { const StopScope inner(open); }
        EXPECT_TRUE(stopWanted());
    }
    EXPECT_FALSE(stopWanted());
}
