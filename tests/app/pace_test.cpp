#include "app/pace.h"

#include <gtest/gtest.h>

TEST(Pace, WhatIsPressedDuringALongPictureSharesItsTime) {
    Pace pace;
    const struct {
        double seconds;
        bool inputWaited;
        double step;
    } frames[] = {
        {0.25, false, 0.1},                                            // the first of four clicks in a quarter of a second
        {0.001, true, 0.1},                                            // the second
        {0.001, true, 0.052},                                          // the third has what is left
        {0.001, true, 0.001}, {1, false, 0.1}, {0.016, false, 0.016},  // nothing waited: nothing jumps
    };
    for (const auto& frame : frames) EXPECT_NEAR(frame.step, pace.step(frame.seconds, frame.inputWaited), 1e-9);
}
