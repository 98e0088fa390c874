#include <gtest/gtest.h>

#include "services/shown_text.h"

TEST(Text, ReportsNameNoFilesButSayWhatHappened) {
    const struct {
        const char *line, *clean;
    } cases[] = {
        {"Save failed: /home/ann/My maps/town.json: No space left on device", "Save failed: (path): No space left on device"},
        {"AMD / Mesa driver", "AMD / Mesa driver"},
        {"opened \"~/secret plan.json\" in 3 ms", "opened \"(path)\" in 3 ms"},
        {"60 km/h", "60 km/h"},
        {"../town.json", "(path)"},
        {"opened '/home/ann/town.json' and /home/ann/Ann's plan.json", "opened '(path)' and (path)"},
        {"/usr/lib/libc.so.6(+0x3c050)[0x7f10]", "libc.so.6(+0x3c050)[0x7f10]"},
    };
    for (const auto& [line, clean] : cases) EXPECT_EQ(std::string(clean) + "\n", withoutFileNames(line, AfterPath::Kept));
}

// Drivers and crashes write what they like.
TEST(Text, ReportsMayHoldLinesOfAnyLength) {
    EXPECT_EQ("at (path)\n", withoutFileNames("at /" + std::string(1 << 20, 'a'), AfterPath::Kept));
}

// A file's name may hold what looks like its end.
TEST(Text, NothingOfAPathIsLeftWhereNobodyLooks) {
    EXPECT_EQ("opened \"(path)\nthen (path)\n",
              withoutFileNames("opened \"/home/ann/my \"secret\": plan\"\nthen ../Bonn: old.json", AfterPath::Cut));
}
