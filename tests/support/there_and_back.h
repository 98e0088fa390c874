#pragma once
// Edits that users take back by hand, and maps to try them on. What must be as it was afterwards, the tests say
// (tests/editor/*there_and_back_test.cpp).

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "editor/editor.h"
#include "support/imgui_frames.h"

namespace there_and_back {

struct Place {
    std::string name;
    Network map;
};

// Roads that meet in every way, with something of everything on them; each also in left-hand traffic, and drawn from the other
// end. Only those whose name holds the text.
std::vector<Place> places(std::string_view name = "");

using WayBack = std::function<void()>;

struct Trip {
    std::string name;
    std::function<WayBack(Editor&, uint32_t road)> go;  // returns nothing where there is nothing to do
    // What may be different until it is taken back.
    float wider = 0;        // m, by which a lane is wider
    int elements = 0;       // that came or went
    bool lanesEnd = false;  // some lead nowhere
    bool again = false;     // the way back is the same edit once more, and changes nothing
    float aside = 0;        // m by which something may lie elsewhere from then on
};

// Every edit of a road, its lanes, its end nodes and its structures that a user can take back by hand.
std::vector<Trip> trips(std::string_view name = "");

// The map as it is open in the editor, without a window.
struct OpenMap {
    explicit OpenMap(const Network& map);
    void reset();  // to how it was opened
    void rebuild() { editor.refreshGeometry(); }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
    Network opened;
};

// The road, or the one that lies in its place after it was cut and joined. `middle` is a point on it.
const Road& roadLike(const Network& map, uint32_t road, const glm::vec3& middle);
glm::vec3 middleOf(const Network& map, const Road& road);

}  // namespace there_and_back
