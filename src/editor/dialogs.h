#pragma once
// Asking for files: with the desktop's dialogs, or with popups of our own where it has none.

#include <list>
#include <string>

#include "editor/file_reading.h"
#include "services/async_dialog.h"

class Editor;

enum DialogKind : int {
    kOpenMapDialog = 1,
    kOpenProjectDialog,
    kSaveAsDialog,
    kExportPathDialog,
    kImportOsmDialog,
    kImportOpenDriveDialog,
    kImportHeightmapDialog,
    kCompareDialog,
    kImportPresetsDialog,
    kSharePresetsDialog,
    kUnderlayDialog,
};

struct FileDialogs {
    AsyncDialog dialog;
    bool openMapPopupRequest = false, saveMapPopupRequest = false;
    std::string pathInput;
    std::list<FileReading> readings;  // of chosen files, in their order
    std::string importedName;         // of the file that the open, still untitled map was made from
};

void openMapDialog(Editor& editor);
void openProjectDialog(Editor& editor);
void saveAsDialog(Editor& editor);
std::string fileStem(const Editor& editor, const char* untitled);  // that files made from the map are called by
std::string proposedMapFile(const Editor& editor);                 // the map's own, or a free one in the maps folder
void saveMapAs(Editor& editor, const std::string& path);           // under a name that the user chose
void importDialog(Editor& editor, int kind);
void pollDialogs(Editor& editor);
