#include "editor/editor.h"

#include <epoxy/gl.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "editor/commands.h"
#include "editor/panels/export_job.h"
#include "editor/projects.h"
#include "services/app_context.h"

Editor::Editor(Renderer& renderer) : renderer(renderer) {}

Editor::~Editor() {
    cancelFill();
    releaseContext();
    releaseMinimaps(*this);
    renderer.forget(geoCache);
    geoCache.releaseGpu();
    renderer.underlays = nullptr;
    for (UnderlayGpu& underlay : underlayGpu) renderer.destroyUnderlay(underlay);
    for (const auto& [model, texture] : previewTextures)
        if (texture) glDeleteTextures(1, &texture);
}

void Editor::init(const std::string& root) {
    setFoliagePreset(0);
    rootDir = root;
    mapsDir = app ? app->paths.maps : root + "/scenes";
    exportsDir = app ? app->paths.documents + "/Exports" : mapsDir + "/export";
    std::error_code ignored;
    std::filesystem::create_directories(mapsDir, ignored);
    drawProfile = builtinProfiles().front();
    std::snprintf(pathInput, sizeof pathInput, "%s/Untitled map.json", mapsDir.c_str());
    newScene(false);
    applySettings();
    placeCameraFromEnvironment();
    if (std::getenv("KORVANTIS_NOUI")) showUi = false;
}

// The modes, looks and tool settings stay, and so do the map's lane presets.
void Editor::newScene(bool withDemo) {
    endDraw();
    cancelFill();
    riverPoints.clear();
    terrainArea.clear();
    std::vector<Profile> presets = std::move(network.library);
    network.clear();
    network.library = std::move(presets);
    network.routes.clear();
    network.underlays.clear();
    undoStack.clear();
    redoStack.clear();
    undoHistory.clear();
    redoHistory.clear();
    clearSelection();
    hover = {};
    drag = {};
    geoCache.allDirty = geoCache.terrainDirty = true;
    mapPath.clear();
    dirty = false;
    camera = {};
    camera.topDown = view2D;
    currentWorld = -1;
    releaseContext();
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

void Editor::toast(std::string text, float seconds) {
    toastText = std::move(text);
    toastSeconds = seconds;
}
