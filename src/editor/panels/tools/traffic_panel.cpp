// The Traffic tool's panel.

#include <imgui.h>

#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/inspectors/inspectors.h"
#include "editor/panels/tools/structure_rows.h"
#include "editor/routes.h"
#include "editor/tools/traffic_tool.h"
#include "ui/widgets.h"

namespace {

void directionsPanel(Editor& editor) {
    ImGui::TextWrapped(
        "Click a node (an intersection, a point between two roads, a road end) to see its directions: an arrow at the end of "
        "each lane, and a line for each movement through it, lane by lane.");
    ui::bullet("Click a lane's arrow: it runs the other way, from the node to the road's nearest point.");
    ui::bullet("Click a movement: that lane may (or may not) make that turn. Alt+click: allow or ban it for the whole road.");
    ui::bullet("Click roads (%s adds) to set their lane directions all along them in the Inspector.", ui::sc("Cmd/Shift"));
    note("Conflicts in direction are flagged in red.");
    const size_t nodes = editor.trafficJunctions.size(), roads = editor.trafficRoads.size();
    note("%zu intersection(s), %zu road(s) selected", nodes, roads);
    if (nodes + roads > 0 && ImGui::Button("Clear selection")) {
        editor.trafficJunctions.clear();
        editor.trafficRoads.clear();
    }
    uiTrafficConflicts(editor);
}

void driveSection(Editor& editor) {
    ui::separatorText("Drive");
    const bool dropping = editor.work->driving->dropping;
    if (wideButton(dropping ? "Click a spot on the map..." : "Drop a car and drive") && !dropping) beginDropCar(editor);
    note(
        "Click where the car goes, then drive it: W/S, A/D, Space, Shift. Lane guidance shows where your lane may go by these "
        "directions; Esc opens the driving menu.");
}

}  // namespace

void uiTrafficPanel(Editor& editor) {
    TrafficTool& tool = *editor.trafficTool;
    bool directions = !tool.routesMode;
    if (switchButtons("Directions", "Routes", directions, "Lane directions, the turns each lane may make, signal plans",
                      "Waypoints on lanes, joined by the legal route: a test's mission, driven with navigation or given to a "
                      "scenario actor")) {
        tool.routesMode = !directions;
        editor.trafficJunctions.clear();
        editor.trafficRoads.clear();
    }
    if (tool.routesMode)
        uiRoutesPanel(editor);
    else
        directionsPanel(editor);
    driveSection(editor);
}
