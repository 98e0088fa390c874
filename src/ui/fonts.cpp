#include "ui/fonts.h"

#include <imgui_internal.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <vector>

#include "app/files.h"
#include "app/process.h"
#include "ui/theme.h"

namespace {

constexpr float kBodySize = 15;  // px at an interface scale of 1
constexpr int kFamilyCount = 4;
constexpr const char* kFiles[kFamilyCount] = {"OpenSans-Regular.ttf", "OpenSans-Semibold.ttf", "OpenSans-Bold.ttf",
                                              "OpenSans-ExtraBold.ttf"};

// Latin, Greek, Cyrillic, punctuation, arrows and signs that the program's own texts use. All are in Open Sans or in the
// fallback font; further letters are added when a text asks for them.
constexpr ImWchar kOwnLetters[] = {0x0020, 0x024f, 0x0370, 0x03ff, 0x0400, 0x04ff, 0x2010, 0x2044, 0x20ac,
                                   0x20ac, 0x2190, 0x2193, 0x2212, 0x2212, 0x2264, 0x2265, 0};

struct Baked {
    UiFonts families;
    std::array<std::map<int, ImFont*>, kFamilyCount> sizes;  // by pixel size
};

Baked gBaked;
std::array<std::set<int>, kFamilyCount> gWanted;  // pixel sizes, by family
std::set<ImWchar> gLetters;                       // beyond `kOwnLetters`
bool gStale = false;

bool ownLetter(unsigned letter) {
    for (const ImWchar* range = kOwnLetters; range[0]; range += 2)
        if (letter >= range[0] && letter <= range[1]) return true;
    return letter < 0x20;
}

// A system font that has a letter, or "".
std::string fontWith(ImWchar letter) {
    char pattern[40];
    std::snprintf(pattern, sizeof pattern, "sans:charset=%x", unsigned(letter));
    return runProcess({"fc-match", "--format=%{file}", pattern}).output;
}

// The font files that draw `gLetters`, each with the ranges of letters it is read for.
std::map<std::string, ImVector<ImWchar>> fallbackFonts() {
    static std::map<ImWchar, std::string> fileOf;
    std::map<std::string, ImFontGlyphRangesBuilder> letters;
    std::string last;
    for (const ImWchar letter : gLetters) {
        // Neighbouring letters belong to one script and one font: ask the system once for each block of 256.
        const ImWchar block = letter & 0xff00;
        if (!fileOf.count(block)) fileOf[block] = fontWith(letter);
        if (!fileOf[block].empty()) letters[fileOf[block]].AddChar(letter);
    }
    std::map<std::string, ImVector<ImWchar>> ranges;
    for (auto& [file, builder] : letters) builder.BuildRanges(&ranges[file]);
    return ranges;
}

int pixels(float size) { return std::max(6, int(std::lround(size * ui::dpi()))); }

int familyOf(const ImFont* font) {
    const UiFonts& f = gBaked.families;
    ImFont* const handles[kFamilyCount] = {f.body, f.semibold, f.bold, f.display};
    const auto found = std::find(handles, handles + kFamilyCount, font);
    return found == handles + kFamilyCount ? 0 : int(found - handles);
}

ImFont* bake(const std::string& file, int size, const std::map<std::string, ImVector<ImWchar>>& fallbacks) {
    ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
    ImFontConfig config;
    config.OversampleH = 2;
    config.PixelSnapH = true;
    ImFont* font = atlas.AddFontFromFileTTF(file.c_str(), float(size), &config, kOwnLetters);
    config.MergeMode = true;
    config.OversampleH = 1;
    for (const auto& [fallback, ranges] : fallbacks)
        atlas.AddFontFromFileTTF(fallback.c_str(), float(size), &config, ranges.Data);
    return font;
}

}  // namespace

const UiFonts& uiFonts() { return gBaked.families; }

bool buildFonts(const std::string& root, float scale) {
    ui::dpi() = scale;
    ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
    atlas.Clear();
    atlas.Flags |= ImFontAtlasFlags_NoPowerOfTwoHeight;
    gBaked = {};

    // The ranges must live until the atlas is built.
    const auto fallbacks = fallbackFonts();
    std::array<ImFont*, kFamilyCount> handles{};
    for (int family = 0; family < kFamilyCount; ++family) {
        const std::string file = root + "/resources/fonts/" + kFiles[family];
        std::string unused;
        if (!readFile(file, unused)) return false;
        gWanted[family].insert(pixels(kBodySize));
        for (const int size : gWanted[family]) gBaked.sizes[family][size] = bake(file, size, fallbacks);
        handles[family] = gBaked.sizes[family][pixels(kBodySize)];
    }
    gBaked.families = {handles[0], handles[1], handles[2], handles[3]};
    ImGui::GetIO().FontDefault = handles[0];
    gStale = false;
    return atlas.Build();
}

void needGlyphs(const std::string& text) {
    const char* at = text.data();
    const char* end = at + text.size();
    while (at < end) {
        unsigned letter = 0;
        at += ImTextCharFromUtf8(&letter, at, end);
        if (letter <= IM_UNICODE_CODEPOINT_MAX && !ownLetter(letter) && gLetters.insert(ImWchar(letter)).second) gStale = true;
    }
}

bool fontsStale() { return gStale; }

ImFont* fontAt(ImFont* family, float px) {
    const int index = familyOf(family);
    const int size = pixels(px);
    const auto& baked = gBaked.sizes[index];
    if (gWanted[index].insert(size).second) gStale = true;
    const auto above = baked.lower_bound(size);
    if (above != baked.end()) return above->second;
    return baked.empty() ? ImGui::GetFont() : baked.rbegin()->second;
}
