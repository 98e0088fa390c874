#pragma once
// What the shell lends to every screen: the user's folders and settings.

#include <string>
#include <vector>

#include "services/settings.h"

struct AppPaths {
    std::string root;       // the installation, with "assets" and "resources"
    std::string documents;  // what the user makes
    std::string maps;
    std::string projects;
    std::string support;  // settings, logs, crash reports
    std::string previews;
    std::string autosave;
    std::vector<std::string> mapFolders;  // where the start screen looks for maps
    std::vector<std::string> projectFolders;

    // The user's folders, made where missing. `KORVANTIS_HOME` moves them all.
    static AppPaths detect(const std::string& root);
};

// The folder that holds "assets" and "resources": `KORVANTIS_ROOT`, else the program's own folder, else "share/korvantis" beside
// "bin", else the working folder or one of its parents.
std::string findProjectRoot();

// The map that an autosave or recovered map belongs to, as the text file beside it says; empty when it never had a file.
std::string documentOf(const std::string& infoFile);

struct AppContext {
    AppPaths paths;
    Settings settings;
    int themeGeneration = 0;  // +1 whenever colours change, so that pictures are drawn again
    std::string session;      // marks the autosave of a second window of the program

    // The text file beside each map says whose it is: see `documentOf`.
    std::string autosaveFile() const { return paths.autosave + "/autosave" + session + ".json"; }
    std::string autosaveInfo() const { return paths.autosave + "/autosave" + session + ".txt"; }
    std::string recoveryFile() const { return paths.autosave + "/recovered.json"; }
    std::string recoveryInfo() const { return paths.autosave + "/recovered.txt"; }
    std::string settingsFile() const { return paths.support + "/settings.json"; }
    void saveSettings() const { settings.save(settingsFile()); }
};
