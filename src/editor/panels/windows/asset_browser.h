#pragma once
// The 3-D models that a map can place, as pictures.

#include <cstdint>
#include <string>
#include <unordered_map>

class Editor;

struct AssetBrowser {
    ~AssetBrowser();

    std::string filter;
    std::unordered_map<int, uint32_t> previewTextures;  // by model; 0 when its picture can't be read
    std::unordered_map<int, std::string> damaged;       // models that can't be read, with the reason
    int thumbnailBudget = 0;                            // models that may still be drawn in this frame
};

void uiAssetBrowser(Editor& editor, bool pick);
bool assetThumb(Editor& editor, int model, float size, bool selected);
