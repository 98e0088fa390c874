#pragma once
// What the user chose, kept in "settings.json" in the support folder. Every change is saved at once.

#include <string>
#include <vector>

struct RecentItem {
    std::string path;
    bool project = false;
    double time = 0;  // s since 1970
};

inline constexpr float kSmallestUiScale = 0.75f, kLargestUiScale = 2;

struct Settings {
    // Appearance
    bool darkMode = true;
    bool blueprintDark = false;  // light lines on black paper
    float uiScale = 1;
    bool colourSafe = false;  // colours that colour-blind people tell apart
    bool keyboardNav = false;

    // The 3-D view
    bool shadows = true;
    bool grid = true;
    bool showProps = true;
    bool linework = false;
    float fog = 1;            // 0 to 4
    float sunAzimuth = 40;    // degrees
    float sunElevation = 48;  // degrees, 3 to 89

    bool autosave = true;
    bool allowUnverifiedAssets = false;  // read once, at start-up
    bool tourOffered = false;
    std::string simulator;           // key of the target simulator, empty = generic
    std::string esmini;              // folder of the outside scenario player
    std::vector<RecentItem> recent;  // newest first

    // The main window at the last exit; width 0 = never shown.
    int windowX = 0, windowY = 0, windowWidth = 0, windowHeight = 0;

    // Base address of the maker's online service. While it is empty nothing is sent and nothing asked.
    std::string service;
    bool usageStatistics = true;
    bool crashReports = true;
    bool updateCheck = true;

    // A missing file gives the defaults. So does a damaged one, which is kept beside as "settings.damaged.json".
    void load(const std::string& file);
    bool save(const std::string& file) const;

    void touchRecent(const std::string& path, bool project);
    void forgetRecent(const std::string& path);
};
