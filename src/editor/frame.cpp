// One step of the editor: what the pointer and the keys ask for, and the geometry that follows from it.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <string>

#include "editor/commands.h"
#include "model/country.h"
#include "services/telemetry.h"

namespace {

constexpr double kMovingInterval = 1 / 30.;  // s between pictures while water or a preview of signals moves
constexpr double kStillInterval = 0.25;
constexpr int kThumbnailsPerFrame = 3;
constexpr float kHeightStep = 0.5f;  // m

const char* const kToolNames[kToolCount] = {"select",    "roads", "lanes",   "piers", "barriers", "tunnels", "traffic",
                                            "scenarios", "prop",  "terrain", "water", "foliage",  "delete"};

const struct {
    int key;
    Tool tool;
} kToolKeys[] = {
    {GLFW_KEY_1, Tool::Select},   {GLFW_KEY_2, Tool::Roads},   {GLFW_KEY_3, Tool::Lanes},   {GLFW_KEY_4, Tool::Piers},
    {GLFW_KEY_5, Tool::Barriers}, {GLFW_KEY_6, Tool::Tunnels}, {GLFW_KEY_7, Tool::Traffic}, {GLFW_KEY_8, Tool::Prop},
    {GLFW_KEY_9, Tool::Terrain},  {GLFW_KEY_0, Tool::Water},
};

bool commandHeld() { return ImGui::GetIO().KeyCtrl || ImGui::GetIO().KeySuper; }
bool pressed(int key, bool repeat = false) { return ImGui::IsKeyPressed(key, repeat); }

}  // namespace

void Editor::frame(GLFWwindow*, float dt) {
    const ImGuiIO& io = ImGui::GetIO();
    viewportSize = {std::max(1.f, io.DisplaySize.x), std::max(1.f, io.DisplaySize.y)};
    prevMousePos = mousePos;
    if (ImGui::IsMousePosValid()) mousePos = {io.MousePos.x, io.MousePos.y};
    frameRate = io.Framerate;
    thumbnailBudget = kThumbnailsPerFrame;
    // `dt` is capped for movements; a message must not stay longer because the window idles.
    if (toastSeconds > 0) toastSeconds -= std::min(io.DeltaTime, float(kStillInterval));
    pollDialogs();
    autosaveTick();
    countUse();

    ui();
    mouseOverUi = io.WantCaptureMouse && camDrag < 0 && !drag.active;
    typing = io.WantTextInput;
    setShownCountry(network.country);
    spaceHeld = false;
    if (!typing && !ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup)) shortcuts();
    if (mode == EditorMode::Project) {
        contextMenus();
        return;
    }
    cameraInput(dt);
    pointerInput(dt);
    refreshGeometry();
    if (!network.underlays.empty() || !underlayGpu.empty()) buildUnderlays();
    copier.prepare(network);
    if (showUi) {
        overlay();
        uiMapCallouts();
    }
}

double Editor::idleInterval() const {
    if (timelinePlaying && mode == EditorMode::Edit && tool == Tool::Scenarios) return 0;
    if (junctionEditorNode && signalPlaying) return kMovingInterval;
    if (linework || semanticLook) return kStillInterval;
    return renderer.waterMoves(geoCache) ? kMovingInterval : kStillInterval;
}

void Editor::countUse() const {
    static int countedTool = kToolCount;
    static EditorMode countedMode = EditorMode::View;
    if (mode == EditorMode::Edit && int(tool) != countedTool) {
        countedTool = int(tool);
        telemetry::count(std::string("tool.") + kToolNames[countedTool]);
    }
    if (mode == countedMode) return;
    countedMode = mode;
    telemetry::count(mode == EditorMode::Edit ? "mode.edit" : mode == EditorMode::Project ? "mode.project" : "mode.view");
}

void Editor::shortcuts() {
    if (pressed(GLFW_KEY_TAB) && mode != EditorMode::Project) {
        toggleEditing(*this);
        drag = {};
    }
    spaceHeld = ImGui::GetIO().KeysDown[GLFW_KEY_SPACE] && mode == EditorMode::Edit;
    if (commandHeld())
        commandKeys();
    else
        plainKeys();
    if (!paletteOpen) keyboardNudge();
}

void Editor::commandKeys() {
    const bool shift = ImGui::GetIO().KeyShift;
    // The stroke of a tool would go on without its undo step; the drag of a handle ends.
    const bool stroke = ImGui::IsMouseDown(0) && !drag.active;
    if (pressed(GLFW_KEY_Z, true) && !stroke) shift ? redo() : undo();
    if (pressed(GLFW_KEY_Y, true) && !stroke) redo();
    if (pressed(GLFW_KEY_S)) shift ? saveAsDialog() : saveMap(*this);
    if (pressed(GLFW_KEY_O)) shift ? openProjectDialog() : openMapDialog();
    if (pressed(GLFW_KEY_N)) ask(*this, shift ? kNewProject : kNewMap);
    if (pressed(GLFW_KEY_W)) ask(*this, kShowHome);
    if (pressed(GLFW_KEY_K)) {
        if (paletteOpen)
            paletteOpen = false;
        else
            openPalette();
    }
    if (mode == EditorMode::Project) return;
    if (pressed(GLFW_KEY_C) && !pickedRoads().empty()) copyRoads();
    if (pressed(GLFW_KEY_V) && clipboardHasRoads()) pasteRoads();
}

void Editor::plainKeys() {
    const bool shift = ImGui::GetIO().KeyShift;
    const bool editing = mode == EditorMode::Edit;
    if (mode != EditorMode::Project) {
        if (pressed(GLFW_KEY_B)) set2D(!view2D);
        if (pressed(GLFW_KEY_M) && !shift && !measuring && !ImGui::IsMouseDown(0)) startMeasure();
    }
    if (pressed(GLFW_KEY_P)) toggleProjectView(*this);
    if (editing && !drawing && !endDragging && !infraPending && !ImGui::IsMouseDown(0)) selectToolByKey();
    if (pressed(GLFW_KEY_F)) frameSelection();
    if (pressed(GLFW_KEY_G)) snapGrid = !snapGrid;
    if (pressed(GLFW_KEY_V)) {
        if (shift)
            semanticLook = !semanticLook;
        else if (semanticLook)
            semanticLook = false;
        else
            linework = !linework;
    }
    if (pressed(GLFW_KEY_H)) showUi = !showUi;
    if (pressed(GLFW_KEY_F1)) showHelp = !showHelp;

    const bool placingRiver = tool == Tool::Water && !riverPoints.empty();
    const bool outliningArea = tool == Tool::Lanes && !areaDraft.pts.empty();
    const bool takingPointsBack = measuring || drawing || placingRiver || outliningArea;
    if ((pressed(GLFW_KEY_DELETE) || pressed(GLFW_KEY_BACKSPACE)) && editing && !takingPointsBack) deleteSelection();
    if (pressed(GLFW_KEY_ESCAPE) && !ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup)) {
        if (drawing)
            endDraw();
        else if (!placingRiver && !fillArmed)
            clearSelection();
    }
    if (pressed(GLFW_KEY_PAGE_UP, true)) drawHeight += kHeightStep;
    if (pressed(GLFW_KEY_PAGE_DOWN, true)) drawHeight -= kHeightStep;
}

void Editor::selectToolByKey() {
    for (const auto& [key, chosen] : kToolKeys)
        if (pressed(key)) switchTool(*this, chosen);
}

void Editor::pointerInput(float dt) {
    glm::vec3 ground;
    const Terrain& terrain = network.terrain;
    cursorOffTerrain = mode == EditorMode::Edit && !mouseOverUi && rayTerrain(mouseRay(), ground) &&
                       (ground.x < terrain.originX || ground.x > terrain.originX + (terrain.resX - 1) * terrain.cell ||
                        ground.z < terrain.originZ || ground.z > terrain.originZ + (terrain.resZ - 1) * terrain.cell);
    toolPreviewShown = false;
    toolPreview.clear();
    if (fillArmed && (mode != EditorMode::Edit || tool != Tool::Water || waterMode != 0)) cancelFill();
    if (!drag.active) hoveredGhost = -1;
    if (mode != EditorMode::Edit || tool != Tool::Select) boxSelecting = false;

    const bool onRoad = hover.kind == SelKind::Road || hover.kind == SelKind::CurvePoint;
    hoverRoad = onRoad && network.road(hover.id) ? hover.id : 0;
    hover = {};
    if (mouseOverUi) directionHover = {};

    if (measuring)
        measureInput();
    else if (!(showValidation && !drag.active && markerClickInput()))
        activeToolInput(dt);

    if (!spaceHeld) affordanceInput();
    contextMenus();
    // Points stay selected only together with nodes and curve points.
    if (sel.kind != SelKind::None && sel.kind != SelKind::Node && sel.kind != SelKind::CurvePoint) {
        selectedPoints.clear();
        pointRoads.clear();
    }
}

void Editor::activeToolInput(float dt) {
    if (mode == EditorMode::View) return viewClick();
    if (spaceHeld) return;
    const bool endHandles = tool == Tool::Select || tool == Tool::Barriers || tool == Tool::Tunnels;
    if (endHandles && !drag.active && endHandlesInput()) return;
    switch (tool) {
        case Tool::Select:
            return selectToolInput();
        case Tool::Roads:
            return roadsMode == 0 ? drawToolInput() : roadsMode == 1 ? decalToolInput() : signToolInput();
        case Tool::Lanes:
            return lanesToolInput();
        case Tool::Piers:
        case Tool::Barriers:
        case Tool::Tunnels:
        case Tool::Traffic:
            return infraToolInput();
        case Tool::Scenarios:
            return scenarioToolInput(dt);
        case Tool::Prop:
            return propToolInput();
        case Tool::Terrain:
            return terrainToolInput(dt);
        case Tool::Water:
            return waterToolInput();
        case Tool::Foliage:
            return foliageToolInput(dt);
        case Tool::Delete:
            return deleteToolInput();
    }
}

// While only looking, a click selects and a drag turns the view.
void Editor::viewClick() {
    if (mouseOverUi) return;
    hover = pickAny(mousePos);
    constexpr float kStill = 3;  // px
    if (camDrag < 0 && ImGui::IsMouseReleased(0) && glm::distance(mousePos, camPressPos) < kStill) sel = hover.sel();
}

void Editor::refreshGeometry() {
    if (!geoCache.dirty()) return;
    keepMapSound();
    issuesDirty = true;
    ++revision;
    const auto [counts, ms] = geoCache.update(network);
    if (!counts) return;
    lastRebuild = counts;
    lastRebuildMs = ms;
}

// What follows from an edit by itself: tunnels go on through the junctions they reach, and lanes stay in line where roads join.
void Editor::keepMapSound() {
    const std::vector<uint32_t> tunnelRoads = ImGui::IsMouseDown(0) ? std::vector<uint32_t>() : network.normalizeTunnels();
    if (!tunnelRoads.empty()) {
        const Network::IndexScope index(network);
        for (const uint32_t id : tunnelRoads)
            if (const Road* road = network.road(id))
                for (const uint32_t node : {road->a, road->b})
                    for (const uint32_t neighbour : network.roadsAt(node)) touchRoad(neighbour);
    }
    const bool wholeMap = geoCache.allDirty;
    for (const uint32_t id : network.keepJoins(wholeMap ? nullptr : &geoCache.dirtyNodes)) touchRoad(id);
}
