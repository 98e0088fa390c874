#pragma once
// Asking for files: with the desktop's dialogs, or with popups of our own where it has none.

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
    char pathInput[512] = "";
};

void openMapDialog(Editor& editor);
void openProjectDialog(Editor& editor);
void saveAsDialog(Editor& editor);
void importDialog(Editor& editor, int kind);
void pollDialogs(Editor& editor);
