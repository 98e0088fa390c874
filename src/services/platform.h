#pragma once
// What differs between desktops. Dialogs block until the user answers: call them on a background task.

#include <string>

// False without a dialog program or a display, or when `KORVANTIS_NO_DIALOGS` is set: show the program's own dialogs then.
bool nativeDialogsAvailable();

// The chosen path, or "" when cancelled.
std::string openFileDialog(const std::string& prompt, const std::string& startFolder);
std::string chooseFolderDialog(const std::string& prompt, const std::string& startFolder);

// The path ends in `extension` (".semantics.json" as a whole), which is appended where the user typed another.
std::string saveFileDialog(const std::string& prompt, const std::string& startFolder, const std::string& defaultName,
                           const std::string& extension);

// For errors that end the program before it has a window of its own.
void fatalDialog(const std::string& message);

// Both return at once.
void openWithDefaultApp(const std::string& pathOrUrl);
void revealInFileBrowser(const std::string& path);

bool moveToTrash(const std::string& path, std::string& error);

std::string homeDir();
// The folder that the desktop's settings name (a line XDG_DOCUMENTS_DIR="$HOME/..." for "DOCUMENTS"), else the usual one at home.
std::string userFolder(const std::string& kind, const std::string& usualName);
std::string desktopDir();  // `KORVANTIS_HOME` moves it, too
std::string executableFolder();
