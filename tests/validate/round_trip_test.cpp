// What the deep check finds in an exported file.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "formats/opendrive/odr_map.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "validate/checks.h"
#include "validate/validator.h"

namespace {

std::string roadText(const std::string& id, double x, const std::string& link, const std::string& lanes = {}) {
    return "<road id='" + id + "' name='road " + id + "' length='100' junction='-1'><link>" + link +
           "</link><planView><geometry s='0' x='" + std::to_string(x) +
           "' y='0' hdg='0' length='100'><line/></geometry></planView><lanes><laneSection s='0'><right>" + lanes +
           "</right></laneSection></lanes></road>";
}

int count(const std::string& text, const std::string& code, std::string* message = nullptr) {
    OdrMap map;
    std::string error;
    EXPECT_TRUE(parseOpenDrive("<OpenDRIVE>" + text + "</OpenDRIVE>", map, error)) << error;
    Findings findings;
    checkExport(map, findings);
    const auto found = std::find_if(findings.begin(), findings.end(), [&](const Diagnostic& d) { return d.code == code; });
    if (message && found != findings.end()) *message = found->message;
    return int(std::count_if(findings.begin(), findings.end(), [&](const Diagnostic& d) { return d.code == code; }));
}

}  // namespace

TEST(RoundTrip, SoundMapsPassTheDeepCheckAndLeaveNoFile) {
    namespace fs = std::filesystem;
    const auto files = [] {
        return std::count_if(fs::directory_iterator(fs::temp_directory_path()), {}, [](const fs::directory_entry& entry) {
            return entry.path().filename().string().starts_with("korvantis_validate_" + std::to_string(getpid()));
        });
    };
    for (const Network& map : {crossingMap(4), roundaboutMap(4), splitMap(), cityMap(3), Network()}) {
        const ValidationReport report = validateNetwork(map, builtFrom(map), true, "");
        for (const Diagnostic& finding : report.findings) EXPECT_FALSE(finding.code.starts_with("odr-")) << finding.message;
        EXPECT_TRUE(report.deep);
        EXPECT_EQ(0, files());
    }
}

TEST(RoundTrip, FindsWhatASimulatorWouldStumbleOver) {
    const std::string next = "<successor elementType='road' elementId='2' contactPoint='start'/>";
    const auto lane = [](const std::string& id, const std::string& width, int succ = 0) {
        return "<lane id='" + id + "'><link><successor id='" + std::to_string(succ) + "'/></link><width sOffset='0' " + width +
               "/></lane>";
    };
    std::string message;
    EXPECT_EQ(0, count(roadText("1", 0, next) + roadText("2", 100.01, ""), "odr-gap"));
    EXPECT_EQ(1, count(roadText("1", 0, next) + roadText("2", 100.03, ""), "odr-gap", &message));
    EXPECT_EQ("OpenDRIVE: road 1 and road 2 are linked but 3 cm apart where they meet.", message);
    // The roads meet, but not the lanes.
    EXPECT_EQ(1, count(roadText("1", 0, next, lane("-1", "a='3'", -2)) +
                           roadText("2", 100, "", lane("-1", "a='3'") + lane("-2", "a='3'")),
                       "odr-gap"));

    EXPECT_EQ(1,
              count(roadText("7", 0, "", lane("-1", "a='1' b='-0.02'") + lane("-2", "a='3'")), "odr-negative-width", &message));
    EXPECT_EQ("OpenDRIVE: lane -1 of road 7 has a negative width.", message);

    const auto junction = [&](const std::string& connecting, const std::string& from) {
        return roadText("1", 0, "", lane("-1", "a='3'")) +
               roadText("2", 100, "<predecessor elementType='road' elementId='1' contactPoint='end'/>", lane("-1", "a='3'")) +
               "<junction id='9'><connection id='0' incomingRoad='1' connectingRoad='" + connecting + "'><laneLink from='" +
               from + "' to='-1'/></connection></junction>";
    };
    EXPECT_EQ(0, count(junction("2", "-1"), "odr-bad-lane-link"));
    EXPECT_EQ(1, count(junction("2", "-3"), "odr-bad-lane-link", &message));
    EXPECT_EQ("OpenDRIVE: junction 9 links lane -3 to a lane that does not exist.", message);
    EXPECT_EQ(1, count(junction("3", "-1"), "odr-bad-connection"));

    std::string many;
    for (int i = 0; i < 25; ++i)
        many += roadText("a" + std::to_string(i), 0,
                         "<successor elementType='road' elementId='b" + std::to_string(i) + "' contactPoint='start'/>") +
                roadText("b" + std::to_string(i), 101, "");
    EXPECT_EQ(20, count(many, "odr-gap"));
}
