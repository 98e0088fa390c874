#include "services/typed_numbers.h"

#include <gtest/gtest.h>

TEST(TypedNumbers, APastedNumberKeepsItsDecimals) {
    const char* const cases[][2] = {
        {"7,5", "7.5"},
        {"-0.25", "-0.25"},
        {"1,234.5", "1234.5"},
        {"1.234,5", "1234.5"},
        {"1,234,567", "1234567"},
        {"48.137, 11.575", "48.137"},  // both coordinates, as maps on the web give them
        {"48,137, 11,575", "48.137"},
        {"48.137,11.575", "48.137"},
    };
    for (const auto& [pasted, number] : cases) EXPECT_EQ(number, pastedNumber(pasted)) << pasted;
}
