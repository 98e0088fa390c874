// Lane presets as files: a map that holds nothing but presets. Any map can be read for its own.

#include <imgui.h>

#include <algorithm>
#include <filesystem>

#include "document/map_file.h"
#include "editor/dialogs.h"
#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/tools/preset_files.h"
#include "editor/tools/road_tool.h"
#include "services/platform.h"
#include "ui/widgets.h"

namespace {

std::string fileName(const std::string& path) { return std::filesystem::path(path).filename().string(); }

}  // namespace

void presetFileButtons(Editor& editor) {
    const bool import = smallButton("Import presets...");
    ui::tip("Adds the presets from a presets file (or any map's library).");
    ui::sameLineIfFits("Share presets...");
    const bool share = smallButton("Share presets...");
    ui::tip("Saves this map's presets as a file to give to others (Import presets reads it).");
    if (!import && !share) return;
    if (!nativeDialogsAvailable()) return editor.toast("No program that shows file dialogs was found (zenity).", 5);
    if (import)
        editor.dialogs->dialog.start(kImportPresetsDialog,
                                     [folder = editor.mapsDir] { return openFileDialog("Lane presets (.json)", folder); });
    else
        // Among the maps the file would stand as one.
        editor.dialogs->dialog.start(kSharePresetsDialog,
                                     [folder = std::filesystem::path(editor.mapsDir).parent_path().string()] {
                                         return saveFileDialog("Save the lane presets", folder, "lane-presets.json", ".json");
                                     });
}

void exportPresets(Editor& editor, const std::string& path) {
    Network presets;
    presets.library = editor.network.library;
    if (presets.library.empty()) presets.library = {editor.roadTool->drawProfile};
    std::string error;
    if (saveNetwork(presets, path, &error))
        editor.toast("Presets saved to " + fileName(path), 4);
    else
        editor.toast("Presets not saved: " + error, 4);
}

void importPresets(Editor& editor, const std::string& path) {
    Network source;
    std::string error;
    if (!loadNetwork(source, path, &error)) return editor.toast("Cannot read presets: " + error, 5);
    std::vector<Profile>& library = editor.network.library;
    const size_t before = library.size();
    for (Profile& preset : source.library)
        if (std::ranges::none_of(library, [&](const Profile& known) { return known.sameLayout(preset); }))
            library.push_back(std::move(preset));
    editor.dirty = true;
    editor.toast(std::to_string(library.size() - before) + " preset(s) added from " + fileName(path), 4);
}
