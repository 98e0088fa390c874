// The panel of the Piers, Barriers, Tunnels and Traffic tools, and what the Inspector shows of a pier, tunnel or barrier.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "editor/delete.h"
#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/inspectors.h"
#include "editor/routes.h"
#include "editor/selection.h"
#include "editor/tools/structure_picking.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/traffic_tool.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

void fullWidth() { ImGui::SetNextItemWidth(-FLT_MIN); }
bool wideButton(const char* label) { return ImGui::Button(label, ImVec2(-FLT_MIN, 0)); }

// Two buttons side by side, of which one is on. Returns whether the other one was chosen.
bool switchButtons(const char* first, const char* second, bool& onFirst, const char* firstHelp = nullptr,
                   const char* secondHelp = nullptr) {
    const float width = (ImGui::GetContentRegionAvail().x - ImGui::GetStyle().ItemSpacing.x) / 2;
    const auto button = [&](const char* label, const char* help, bool on) {
        if (on) {
            for (const ImGuiCol colour : {ImGuiCol_Button, ImGuiCol_ButtonHovered, ImGuiCol_ButtonActive})
                ImGui::PushStyleColor(colour, ui::kAccent);
            ImGui::PushStyleColor(ImGuiCol_Text, ui::kOnAccent);
        }
        const bool clicked = ImGui::Button(label, ImVec2(width, 0));
        if (on) ImGui::PopStyleColor(4);
        if (help) ui::tip(help);
        return clicked && !on;
    };
    const bool was = onFirst;
    if (button(first, firstHelp, was)) onFirst = true;
    ImGui::SameLine();
    if (button(second, secondHelp, !was)) onFirst = false;
    return onFirst != was;
}

uint32_t selectedRoad(const Editor& editor) {
    const bool onRoad = editor.sel.kind == SelKind::Road || editor.sel.kind == SelKind::CurvePoint;
    return onRoad && editor.network.road(editor.sel.id) ? editor.sel.id : 0;
}

// Removes all piers or all barriers of the selected road.
template <class Element>
void removeFromRoad(Editor& editor, const char* label, std::vector<Element>& elements) {
    const uint32_t road = selectedRoad(editor);
    ImGui::BeginDisabled(!road);
    if (wideButton(label))
        edit(editor, [&](Network&) { std::erase_if(elements, [&](const Element& element) { return element.road == road; }); });
    ImGui::EndDisabled();
}

// Runs a fill over every road. Returns the sum of what `fill` made.
template <class Fill>
int fillEveryRoad(Editor& editor, const Fill& fill) {
    int made = 0;
    edit(editor, [&](Network& map) {
        const Network::IndexScope index(map);  // only what stands on the roads changes
        for (const Road& road : map.roads) made += fill(road.id);
    });
    return made;
}

void barrierPlace(Editor& editor) {
    static const char* const kPlaces[] = {
        "Nearest edge to the click", "Both edges", "Left edge", "Right edge", "Median", "Nearest curb"};
    ui::separatorText("Where");
    fullWidth();
    ImGui::Combo("##where", &editor.structureTools->barrierWhere, kPlaces, IM_ARRAYSIZE(kPlaces));
    ui::tip(
        "Edges: the outside of the whole cross-section. Curb: where the carriageway meets raised lanes (sidewalks).\n"
        "Median: the middle strip, or the line between the two directions.");
    fullWidth();
    ImGui::SliderFloat("##inset", &editor.structureTools->barrierInset, -2, 3, "inset %.2f m");
    ui::tip("Moves it towards the road's middle (negative: outwards).");

    ui::separatorText("Length");
    if (switchButtons("Whole road", "Between two clicks", editor.structureTools->barrierWholeRoad)) {
        cancelSpan(editor);
    }
    ImGui::TextWrapped("%s",
                       editor.structureTools->barrierWholeRoad
                           ? "Hover a road to preview the barrier, click to place it. Click a barrier to select it; drag its "
                             "end handles along the road."
                       : editor.work->structure->infraPending ? "Now click where it ends (Esc cancels)."
                                                              : "Click where the barrier starts, then where it ends.");
}

struct Stretch {
    float from, to;
};

// Where a road runs so deep that a tube of the given radius is covered, and no tunnel is there yet.
std::vector<Stretch> buriedStretches(const Network& map, const Curve& curve, float radius, const std::vector<Stretch>& tunnels) {
    constexpr float kStep = 2, kAxisDepth = 0.8f, kCover = 0.5f, kShortest = 8;  // m
    constexpr int kMostSteps = 200'000;                                          // damaged coordinates must not keep us for ever
    std::vector<Stretch> stretches;
    bool open = false;
    float start = 0;
    const auto close = [&](float end) {
        if (open && end - start >= kShortest)
            stretches.push_back({std::max(start - kStep, 0.f), std::min(end + kStep, curve.length)});
        open = false;
    };
    for (int i = 0;; ++i) {
        const float s = std::min(i * kStep, curve.length);
        const glm::vec3 p = curve.at(s).pos;
        const bool tunnelled =
            std::any_of(tunnels.begin(), tunnels.end(), [&](const Stretch& t) { return s >= t.from - 1 && s <= t.to + 1; });
        const bool covered = !tunnelled && map.terrain.heightAt(p.x, p.z) > p.y + radius - kAxisDepth + kCover;
        if (covered && !open) start = s;
        if (!covered) close(s - kStep);
        open = covered;
        if (s < curve.length && i < kMostSteps) continue;
        close(s);
        return stretches;
    }
}

void tunnelEveryRoad(Editor& editor) {
    Network& map = editor.network;
    std::unordered_map<uint32_t, std::vector<Stretch>> tunnels;
    for (const Tunnel& tunnel : map.tunnels)
        tunnels[tunnel.road].push_back({std::min(tunnel.s0, tunnel.s1), std::max(tunnel.s0, tunnel.s1)});
    const int made = fillEveryRoad(editor, [&](uint32_t id) {
        const RoadGeo* geo = editor.geoCache.road(id);
        if (!geo) return 0;
        const float diameter = editor.structureTools->newTunnelDiameter > 0 ? editor.structureTools->newTunnelDiameter
                                                                            : map.road(id)->profile.width() + 2;
        const std::vector<Stretch> stretches = buriedStretches(map, geo->curve, diameter / 2, tunnels[id]);
        for (const Stretch& stretch : stretches)
            map.tunnels.push_back({map.nextId++, id, stretch.from, stretch.to, editor.structureTools->newTunnelDiameter, false});
        return int(stretches.size());
    });
    editor.toast(made ? std::to_string(made) + " tunnels placed" : "No road runs under the ground", 3);
}

void directionsPanel(Editor& editor) {
    ImGui::TextWrapped(
        "Click a node (an intersection, a point between two roads, a road end) to see its directions: an arrow at the end of "
        "each "
        "lane, and a line for each movement through it, lane by lane.");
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

// The last row of every inspector here: after "Delete" its element is gone.
void elementButtons(Editor& editor, uint32_t road) {
    if (ImGui::Button("Delete")) return deleteSelection(editor);
    ImGui::SameLine();
    if (ImGui::Button("Select the road")) selectOnly(editor, {SelKind::Road, road, -1});
}

void spanText(float s0, float s1) {
    ImGui::TextWrapped("%.0f m long, from %.1f to %.1f m along the road", std::abs(s1 - s0), std::min(s0, s1), std::max(s0, s1));
}

// Lets a tunnel or barrier cover its whole road.
void coverButton(Editor& editor, const char* label, uint32_t road, float& s0, float& s1) {
    const RoadGeo* geo = editor.geoCache.road(road);
    if (!geo || !ImGui::Button(label)) return;
    edit(editor, [&](Network&) {
        s0 = 0;
        s1 = geo->curve.length;
    });
}

}  // namespace

void uiBarrierPanel(Editor& editor) {
    ui::separatorText("Type");
    for (int i = 0; i < kBarrierKindCount; ++i) {
        const BarrierInfo& info = barrierInfo(BarrierKind(i));
        if (ui::optionRow(info.name, info.name, info.description, int(editor.structureTools->barrierKind) == i))
            editor.structureTools->barrierKind = BarrierKind(i);
    }
    barrierPlace(editor);
    ui::separatorText("Bridges");
    if (wideButton("Along both edges of every elevated road")) {
        const int made = fillEveryRoad(
            editor, [&](uint32_t road) { return editor.network.fillBarriers(road, editor.structureTools->barrierKind); });
        editor.toast(std::to_string(made) + " " + barrierInfo(editor.structureTools->barrierKind).name + " runs placed", 3);
    }
    ui::tip("Wherever a road stands at least 1 m above the ground (replaces that type's barriers there).");
    removeFromRoad(editor, "Remove the selected road's barriers", editor.network.barriers);
    note("%zu barriers on this map", editor.network.barriers.size());
}

void uiPierPanel(Editor& editor) {
    ui::separatorText("A click on a road");
    if (ui::optionRow("one", "Places a pier", "One pier under the road where you click. Click a pier to select it.",
                      !editor.structureTools->pierFill))
        editor.structureTools->pierFill = false;
    if (ui::optionRow("fill", "Fills the road", "Piers at even spacing wherever the road stands at least 1 m above the ground.",
                      editor.structureTools->pierFill))
        editor.structureTools->pierFill = true;
    if (!editor.structureTools->pierFill) {
        ImGui::Checkbox("Where clicked across the road", &editor.structureTools->pierAtClick);
        ui::tip("Else under its middle.");
    }
    fullWidth();
    ImGui::SliderFloat("##spacing", &editor.structureTools->pierSpacing, 6, 120, "fill every %.0f m");
    ui::separatorText("Every road");
    if (wideButton("Fill every elevated road")) {
        const int made = fillEveryRoad(
            editor, [&](uint32_t road) { return editor.network.fillPiers(road, editor.structureTools->pierSpacing); });
        editor.toast(std::to_string(made) + " piers placed", 3);
    }
    removeFromRoad(editor, "Remove the selected road's piers", editor.network.piers);
    note("%zu piers on this map", editor.network.piers.size());
}

void uiTunnelPanel(Editor& editor) {
    ui::separatorText("Placing");
    ImGui::TextWrapped("%s", editor.work->structure->infraPending
                                 ? "Now click where the tunnel ends (Esc cancels)."
                                 : "Click where the tunnel starts on a road, then where it ends.");
    ui::bullet("Select a tunnel and drag the round handles at its ends to move them.");
    ui::bullet("A road that joins inside a tunnel opens into it, with a tube of its own.");
    ui::bullet("Terrain never fills a tunnel: raise the ground over the road and it stays open.");
    fullWidth();
    ImGui::SliderFloat("##diam", &editor.structureTools->newTunnelDiameter, 0, 40,
                       editor.structureTools->newTunnelDiameter <= 0 ? "diameter: automatic" : "diameter %.1f m");
    ui::tip("Automatic: the road's width plus 2 m.");
    ui::separatorText("Every road");
    if (wideButton("Tunnel roads where they run under ground")) tunnelEveryRoad(editor);
    ui::tip("Wherever the terrain stands above a road's tunnel crown (and there is no tunnel yet).");
    note("%zu tunnels on this map", editor.network.tunnels.size());
}

static void driveSection(Editor& editor) {
    ui::separatorText("Drive");
    const bool dropping = editor.work->driving->dropping;
    if (wideButton(dropping ? "Click a spot on the map..." : "Drop a car and drive") && !dropping) beginDropCar(editor);
    note(
        "Click where the car goes, then drive it: W/S, A/D, Space, Shift. Lane guidance shows where your lane may go by these "
        "directions; Esc opens the driving menu.");
}

void uiTrafficPanel(Editor& editor) {
    bool directions = !editor.trafficTool->routesMode;
    if (switchButtons("Directions", "Routes", directions, "Lane directions, the turns each lane may make, signal plans",
                      "Waypoints on lanes, joined by the legal route: a test's mission, driven with navigation or given to a "
                      "scenario actor")) {
        editor.trafficTool->routesMode = !directions;
        editor.trafficJunctions.clear();
        editor.trafficRoads.clear();
    }
    if (editor.trafficTool->routesMode)
        uiRoutesPanel(editor);
    else
        directionsPanel(editor);
    driveSection(editor);
}

void uiPierInspector(Editor& editor, Pier& pier) {
    constexpr float kAnyLength = 1000;  // m, of a road without geometry
    ImGui::Text("Pier #%u", pier.id);
    note("under road #%u", pier.road);
    const RoadGeo* geo = editor.geoCache.road(pier.road);
    const float length = geo ? geo->curve.length : kAnyLength;
    bool changed = dragRow(&editor, "Along the road", pier.s, {0.1f, 0, length}, "%.1f m");
    changed |= dragRow(&editor, "Lateral", pier.lateral, {0.05f, -30, 30}, "%.2f m");
    changed |= dragRow(&editor, "Cross-head width", pier.width, {0.05f, 0, 60}, pier.width <= 0 ? "automatic" : "%.2f m");
    glm::vec3 top, foot, dir, side;
    float halfWidth;
    if (pierFrame(editor, pier, top, foot, dir, side, halfWidth)) note("height %.1f m", std::max(top.y - foot.y, 0.f));
    if (changed) editor.touchRoad(pier.road);
    elementButtons(editor, pier.road);
}

void uiTunnelInspector(Editor& editor, Tunnel& tunnel) {
    ImGui::Text("Tunnel #%u", tunnel.id);
    note("over road #%u", tunnel.road);
    spanText(tunnel.s0, tunnel.s1);
    ImGui::TextWrapped(
        "Drag the round handles at its ends to move them along the road. An end on a junction where another tunnel arrives "
        "carries "
        "on into it.");
    if (dragRow(&editor, "Diameter", tunnel.diameter, {0.05f, 0, 40}, tunnel.diameter <= 0 ? "automatic" : "%.1f m"))
        editor.touchRoad(tunnel.road);
    if (tunnel.diameter <= 0) note("automatic: %.1f m (road width + 2 m)", editor.network.tunnelDiameter(tunnel));
    coverButton(editor, "Cover the whole road", tunnel.road, tunnel.s0, tunnel.s1);
    elementButtons(editor, tunnel.road);
}

void uiBarrierInspector(Editor& editor, Barrier& barrier) {
    ImGui::Text("%s #%u", barrierInfo(barrier.kind).name, barrier.id);
    note("along road #%u", barrier.road);
    spanText(barrier.s0, barrier.s1);
    ImGui::TextWrapped("Drag the round handles at its ends to move them along the road.");
    const int kind =
        choiceRow("Type", int(barrier.kind), kBarrierKindCount, [](int i) { return barrierInfo(BarrierKind(i)).name; });
    const int line =
        choiceRow("Line", int(barrier.line), kBarrierLineCount, [](int i) { return barrierLineName(BarrierLine(i)); });
    if (kind >= 0) edit(editor, [&](Network&) { barrier.kind = BarrierKind(kind); });
    if (line >= 0) edit(editor, [&](Network&) { barrier.line = BarrierLine(line); });
    const bool offset = barrier.line == BarrierLine::Offset;
    const bool changed = dragRow(&editor, offset ? "Offset" : "Shift", barrier.shift, {0.02f, -30, 30}, "%.2f m");
    ui::tip(offset ? "From the centre line (+ right)." : "Sideways from its line (+ right).");
    if (changed) editor.touchRoad(barrier.road);
    coverButton(editor, "Along the whole road", barrier.road, barrier.s0, barrier.s1);
    elementButtons(editor, barrier.road);
}
