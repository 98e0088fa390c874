#include "editor/editor.h"

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "app/app_context.h"
#include "app/telemetry.h"
#include "model/country.h"
#include "ui/fonts.h"
#include "ui/theme.h"

namespace {

constexpr double kWaterInterval = 1 / 30.;  // s between pictures while water moves
constexpr double kStillInterval = 0.25;

}  // namespace

Editor::Editor(Renderer& renderer) : renderer(renderer) {}

Editor::~Editor() {
    renderer.forget(geoCache);
    geoCache.releaseGpu();
}

void Editor::init(const std::string& root) {
    rootDir = root;
    mapsDir = app ? app->paths.maps : root + "/scenes";
    std::error_code ignored;
    std::filesystem::create_directories(mapsDir, ignored);
    newScene(false);
    applySettings();
    placeCameraFromEnvironment();
    if (std::getenv("KORVANTIS_NOUI")) showUi = false;
}

void Editor::newScene(bool withDemo) {
    std::vector<Profile> presets = std::move(network.library);
    network.clear();
    network.library = std::move(presets);
    sel = {};
    hover = {};
    geoCache.allDirty = geoCache.terrainDirty = true;
    mapPath.clear();
    dirty = false;
    camera = {};
    camera.topDown = view2D;
    if (!withDemo) return;
    buildDemo();
    placeCameraFromEnvironment();
}

void Editor::placeCameraFromEnvironment() {
    const char* text = std::getenv("KORVANTIS_CAM");
    float x, y, z, yaw, pitch, distance;
    if (!text || std::sscanf(text, "%f,%f,%f,%f,%f,%f", &x, &y, &z, &yaw, &pitch, &distance) != 6) return;
    constexpr float kDegree = 0.017453292f;
    camera.target = {x, y, z};
    camera.yaw = yaw * kDegree;
    camera.pitch = pitch * kDegree;
    camera.distance = distance;
}

void Editor::touchRoad(uint32_t id) {
    geoCache.dirtyRoads.insert(id);
    if (const Road* road = network.road(id)) geoCache.dirtyNodes.insert({road->a, road->b});
    geoCache.decalsDirty = true;
}

void Editor::touchNode(uint32_t id) {
    geoCache.dirtyNodes.insert(id);
    geoCache.decalsDirty = true;
}

void Editor::frame(GLFWwindow*, float dt) {
    const ImGuiIO& io = ImGui::GetIO();
    viewportSize = {std::max(1.f, io.DisplaySize.x), std::max(1.f, io.DisplaySize.y)};
    prevMousePos = mousePos;
    if (ImGui::IsMousePosValid()) mousePos = {io.MousePos.x, io.MousePos.y};
    frameRate = io.Framerate;
    // `dt` is capped for movements; a message must not stay longer because the window idles.
    if (toastSeconds > 0) toastSeconds -= std::min(io.DeltaTime, float(kStillInterval));

    static EditorMode counted = EditorMode::View;
    if (mode != counted) telemetry::count(mode == EditorMode::Edit ? "mode.edit" : "mode.view");
    counted = mode;

    ui();
    mouseOverUi = io.WantCaptureMouse && camDrag < 0;
    typing = io.WantTextInput;
    setShownCountry(network.country);
    if (!typing) shortcuts();
    cameraInput(dt);

    if (geoCache.dirty()) {
        keepMapSound();
        ++revision;
        const auto [counts, ms] = geoCache.update(network);
        if (counts) {
            lastRebuild = counts;
            lastRebuildMs = ms;
        }
    }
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

double Editor::idleInterval() const {
    if (linework || semanticLook) return kStillInterval;
    return renderer.waterMoves(geoCache) ? kWaterInterval : kStillInterval;
}

void Editor::shortcuts() {
    const ImGuiIO& io = ImGui::GetIO();
    const bool command = io.KeyCtrl || io.KeySuper;
    const auto pressed = [&](int key) { return !command && ImGui::IsKeyPressed(key, false); };

    if (ImGui::IsKeyPressed(GLFW_KEY_TAB, false)) mode = mode == EditorMode::View ? EditorMode::Edit : EditorMode::View;
    if (pressed(GLFW_KEY_B)) set2D(!view2D);
    spaceHeld = io.KeysDown[GLFW_KEY_SPACE] && mode == EditorMode::Edit;
    if (pressed(GLFW_KEY_F)) frameSelection();
    if (pressed(GLFW_KEY_V)) {
        if (io.KeyShift)
            semanticLook = !semanticLook;
        else if (semanticLook)
            semanticLook = false;
        else
            linework = !linework;
    }
    if (pressed(GLFW_KEY_H)) showUi = !showUi;
}

// The message of the last action, at the foot of the window.
void Editor::ui() {
    if (!showUi || toastSeconds <= 0) return;
    const float pad = 10 * ::ui::dpi();
    ImFont* font = fontAt(uiFonts().body, 15);
    needGlyphs(toastText);
    const float widest = 0.7f * viewportSize.x;
    const ImVec2 size = font->CalcTextSizeA(font->FontSize, FLT_MAX, widest, toastText.c_str());
    const ImVec2 at((viewportSize.x - size.x) / 2, viewportSize.y - size.y - 4 * pad);
    ImDrawList* list = ImGui::GetForegroundDrawList();
    list->AddRectFilled(ImVec2(at.x - 1.5f * pad, at.y - pad), ImVec2(at.x + size.x + 1.5f * pad, at.y + size.y + pad),
                        ::ui::packed(::ui::kCard, 0.95f), pad);
    list->AddText(font, font->FontSize, at, ::ui::packed(::ui::kText), toastText.c_str(), nullptr, widest);
}
