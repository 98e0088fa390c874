// Opening maps, and what the shell needs to know of the open one.

#include <GLFW/glfw3.h>

#include <cstdlib>
#include <filesystem>

#include "app/app_context.h"
#include "document/map_file.h"
#include "editor/editor.h"

namespace fs = std::filesystem;

namespace {

const char* const kProduct = "Korvantis";
const char* const kUntitled = "Untitled map";

std::string fileName(const std::string& path) { return fs::path(path).filename().string(); }

}  // namespace

bool Editor::openFile(const std::string& path) {
    lastErrorText.clear();
    std::error_code ignored;
    if (!fs::exists(path, ignored)) {
        lastErrorText = "\"" + fileName(path) + "\" no longer exists.";
        return false;
    }
    if (!load(fs::weakly_canonical(path, ignored).string())) return false;
    mode = EditorMode::Edit;
    return true;
}

bool Editor::load(const std::string& path) {
    Network loaded;
    std::string error;
    if (!loadNetwork(loaded, path, &error)) {
        lastErrorText = "Couldn't open " + fileName(path) + ": " + error;
        toast(lastErrorText, 6);
        return false;
    }
    network = std::move(loaded);
    sel = {};
    hover = {};
    geoCache.allDirty = geoCache.terrainDirty = true;
    mapPath = path;
    dirty = false;
    toast("Opened " + fileName(path), 4);
    if (view2D) levelCeiling = topLevel();
    frameSelection();
    placeCameraFromEnvironment();
    documentOpen = true;
    touchRecent(path, false);
    return true;
}

std::string Editor::documentName() const { return mapPath.empty() ? kUntitled : fs::path(mapPath).stem().string(); }
std::string Editor::documentPath() const { return mapPath; }

std::string Editor::windowTitle() const {
    if (!documentOpen) return kProduct;
    return documentName() + (dirty ? " (edited)" : "") + " — " + kProduct;
}

void Editor::touchRecent(const std::string& path, bool isProject) {
    if (!app || path.empty()) return;
    std::error_code failed;
    const fs::path canonical = fs::weakly_canonical(path, failed);
    app->settings.touchRecent(failed ? path : canonical.string(), isProject);
    app->saveSettings();
}

void Editor::applySettings() {
    if (!app) return;
    const Settings& settings = app->settings;
    viewSettings.shadows = settings.shadows;
    viewSettings.grid = settings.grid;
    viewSettings.showProps = settings.showProps;
    viewSettings.fog = settings.fog;
    viewSettings.sunAzimuth = settings.sunAzimuth;
    viewSettings.sunElevation = settings.sunElevation;
    linework = settings.linework;
}

void Editor::storeSettings() {
    if (!app) return;
    Settings& settings = app->settings;
    settings.shadows = viewSettings.shadows;
    settings.grid = viewSettings.grid;
    settings.showProps = viewSettings.showProps;
    settings.fog = viewSettings.fog;
    settings.sunAzimuth = viewSettings.sunAzimuth;
    settings.sunElevation = viewSettings.sunElevation;
    settings.linework = linework;
    app->saveSettings();
}
