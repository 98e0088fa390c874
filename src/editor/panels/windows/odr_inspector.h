#pragma once
// What the OpenDRIVE inspector keeps: the map's export, read back, and what the user looks at in it.

#include <atomic>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "editor/editor.h"
#include "formats/opendrive/odr_export.h"
#include "formats/opendrive/odr_map.h"
#include "formats/opendrive/odr_read_back.h"

// The order of ids in every list: by the number that they begin with, then as texts.
bool numericLess(const std::string& a, const std::string& b);

struct OdrInspector {
    // What the overlay marks in this frame.
    struct Hover {
        enum Kind : int { Nothing, WholeRoad, Stretch, Lane, Point };

        int kind = Nothing;
        std::string road;
        double s0 = 0, s1 = 0, t = 0;
        int lane = 0;
    };
    struct Row {
        std::string id, label;
    };

    std::unique_ptr<OdrMap> parsed;  // null when the last export failed
    std::string error;
    OdrStats stats;
    int builtRevision = -1;  // of the map that was last exported...
    double builtAt = -1;     // ...at this time of ImGui's clock, s...
    double cost = 0;         // ...in so many seconds
    std::vector<Row> roads, junctions;

    std::string pickedRoad, pickedJunction;  // at most one of them
    bool follow = true;                      // the selection on the map
    Sel lastSelection;
    std::string filter;
    Hover hover;

    void pickRoad(const std::string& id);
    void pickJunction(const std::string& id);
    // What the user picked in the window, which ends the following.
    void pickRoadByHand(const std::string& id);
    void pickJunctionByHand(const std::string& id);
    void mark(const std::string& road) { hover = {Hover::WholeRoad, road}; }
    void mark(Hover::Kind kind, double s0, double s1, double t = 0, int lane = 0) { hover = {kind, pickedRoad, s0, s1, t, lane}; }
};

// The right-hand side of the window.
void odrRoadView(Editor& editor, OdrInspector& inspector, const OdrRoad& road);
void odrJunctionView(OdrInspector& inspector, const OdrJunction& junction);

// An export and what was read back of it.
struct OdrRebuilt {
    OdrReadBack back;
    double seconds = 0;  // that it took
};

struct OdrWindow {
    ~OdrWindow() { stop = true; }

    bool open = false;

    // A large map is exported in the background, for the inspector that asked: that of another map by now is gone.
    std::weak_ptr<OdrInspector> asked;
    std::atomic<bool> stop = false;
    std::future<OdrRebuilt> rebuilt;  // goes first, and waits for its task
};
