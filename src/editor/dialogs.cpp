// File dialogs of the desktop, and what becomes of their answers.

#include <cstdio>
#include <filesystem>

#include "document/map_file.h"
#include "editor/editor.h"
#include "services/app_context.h"
#include "services/platform.h"

namespace fs = std::filesystem;

namespace {

void askForFile(Editor& editor, Editor::DialogKind kind, const std::string& prompt, const std::string& folder) {
    editor.dialog.start(kind, [prompt, folder] { return openFileDialog(prompt, folder); });
}

void compareWithFile(Editor& editor, const std::string& path) {
    Network base;
    std::string error;
    if (loadNetwork(base, path, &error))
        editor.setCompareBase(std::move(base), fs::path(path).filename().string());
    else
        editor.toast("Cannot read " + path + ": " + error, 5);
}

}  // namespace

void Editor::openMapDialog() {
    if (nativeDialogsAvailable())
        askForFile(*this, kOpenMapDialog, "Open a Korvantis map (.json)", mapsDir);
    else
        openMapPopupRequest = true;
}

void Editor::openProjectDialog() {
    const std::string folder = app ? app->paths.projects : rootDir + "/projects";
    if (nativeDialogsAvailable())
        dialog.start(kOpenProjectDialog, [folder] { return chooseFolderDialog("Choose a Korvantis project folder", folder); });
    else
        showOpenProject = true;
}

void Editor::saveAsDialog() {
    if (!nativeDialogsAvailable()) {
        saveMapPopupRequest = true;
        return;
    }
    const fs::path shown = mapPath.empty() ? fs::path(mapsDir) / "Untitled map.json" : fs::path(mapPath);
    dialog.start(kSaveAsDialog, [folder = shown.parent_path().string(), name = shown.filename().string()] {
        return saveFileDialog("Save map as", folder, name, ".json");
    });
}

void Editor::importDialog(int kind) {
    if (!nativeDialogsAvailable())
        return toast("Use the command line: korvantis --import-osm / --import-xodr / --import-heightmap", 6);
    const char* prompt = kind == kImportOsmDialog         ? "Choose an OpenStreetMap file (.osm)"
                         : kind == kImportOpenDriveDialog ? "Choose an OpenDRIVE file (.xodr)"
                                                          : "Choose a heightmap (PNG or .r16)";
    askForFile(*this, DialogKind(kind), prompt, app ? app->paths.documents : rootDir);
}

void Editor::pollDialogs() {
    int kind = 0;
    std::string path;
    if (!dialog.poll(kind, path) || path.empty()) return;
    switch (kind) {
        case kOpenMapDialog:
        case kOpenProjectDialog:
        case kImportOsmDialog:
        case kImportOpenDriveDialog:
            mainRequest = kOpenPath;
            mainRequestPath = path;
            return;
        case kSaveAsDialog:
            return save(path);
        case kExportPathDialog:
            std::snprintf(exportPath, sizeof exportPath, "%s", path.c_str());
            return;
        case kImportHeightmapDialog:
            heightmapPath = path;
            heightmapPopupRequest = true;
            return;
        case kCompareDialog:
            return compareWithFile(*this, path);
        case kImportPresetsDialog:
            return importPresets(path);
        case kSharePresetsDialog:
            return exportPresets(path);
        case kUnderlayDialog:
            return addUnderlay(path);
    }
}
