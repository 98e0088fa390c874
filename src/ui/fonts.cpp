#include "ui/fonts.h"

#include <imgui_freetype.h>
#include <imgui_internal.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <set>
#include <sstream>
#include <vector>

#include "services/files.h"
#include "services/process.h"
#include "ui/theme.h"

namespace {

constexpr float kBodySize = 15;  // px at an interface scale of 1
// Open Sans leaves much room above and below its letters: they are drawn larger than the line that they stand in.
constexpr float kLettersToLine = 1.13f;
constexpr int kFamilyCount = 4;
constexpr const char* kFiles[kFamilyCount] = {"OpenSans-Regular.ttf", "OpenSans-Semibold.ttf", "OpenSans-Bold.ttf",
                                              "OpenSans-ExtraBold.ttf"};

// Latin, Greek, Cyrillic, punctuation, currencies and signs. Letters beyond them, and those that Open Sans lacks, are added when
// a text asks for them.
constexpr ImWchar kOwnLetters[] = {0x0020, 0x024f, 0x0370, 0x03ff, 0x0400, 0x04ff, 0x2010, 0x2044,
                                   0x20ac, 0x20ac, 0x2212, 0x2212, 0x2264, 0x2265, 0};

struct Baked {
    UiFonts families;
    std::array<std::map<int, ImFont*>, kFamilyCount> sizes;  // by pixel size
};

Baked gBaked;
std::array<std::set<float>, kFamilyCount> gWanted;  // sizes at an interface scale of 1, by family
std::set<ImWchar> gLetters;                         // that Open Sans lacks
bool gStale = false;

// An upright font of this system and the letters that it draws.
struct SystemFont {
    std::string file;
    int index = 0;  // in a collection
    std::vector<std::pair<unsigned, unsigned>> letters;

    bool has(unsigned letter) const {
        const auto next = std::upper_bound(letters.begin(), letters.end(), letter,
                                           [](unsigned wanted, const auto& range) { return wanted < range.first; });
        return next != letters.begin() && letter <= std::prev(next)->second;
    }
};

// In the order in which the system would use them for this user's language.
std::vector<SystemFont> listSystemFonts() {
    std::vector<SystemFont> fonts;
    std::istringstream list(
        runProcess({"fc-match", "--sort", "--format=%{color} %{slant} %{index} %{charset}\t%{file}\n", "sans"}).output);
    for (std::string line; std::getline(list, line);) {
        const size_t tab = line.find('\t');
        std::istringstream in(line.substr(0, tab));
        SystemFont font;
        std::string coloured, range;
        int slant = 0;
        // Coloured fonts hold pictures in place of outlines.
        if (tab == std::string::npos || !(in >> coloured >> slant >> font.index) || coloured == "True" || slant) continue;
        font.file = line.substr(tab + 1);
        while (in >> range) {
            const unsigned first = unsigned(std::strtoul(range.c_str(), nullptr, 16));
            const size_t dash = range.find('-');
            const bool single = dash == std::string::npos;
            font.letters.emplace_back(first, single ? first : unsigned(std::strtoul(&range[dash + 1], nullptr, 16)));
        }
        fonts.push_back(std::move(font));
    }
    return fonts;
}

// The system fonts that draw `gLetters`, each with the ranges of letters it is read for.
using Fallbacks = std::map<const SystemFont*, ImVector<ImWchar>>;

Fallbacks fallbackFonts() {
    if (gLetters.empty()) return {};
    static const std::vector<SystemFont> fonts = listSystemFonts();
    std::map<const SystemFont*, ImFontGlyphRangesBuilder> letters;
    for (const ImWchar letter : gLetters) {
        const auto font = std::find_if(fonts.begin(), fonts.end(), [&](const SystemFont& f) { return f.has(letter); });
        if (font != fonts.end()) letters[&*font].AddChar(letter);
    }
    Fallbacks fallbacks;
    for (auto& [font, builder] : letters) builder.BuildRanges(&fallbacks[font]);
    return fallbacks;
}

int pixels(float size) { return std::max(6, int(std::lround(size * ui::dpi()))); }

int familyOf(const ImFont* font) {
    const UiFonts& f = gBaked.families;
    ImFont* const handles[kFamilyCount] = {f.body, f.semibold, f.bold, f.display};
    const auto found = std::find(handles, handles + kFamilyCount, font);
    return found == handles + kFamilyCount ? 0 : int(found - handles);
}

// Every size shares one copy of the file. It lives as long as the atlas may read it: to the end.
std::string& fontFile(const std::string& path) {
    static std::map<std::string, std::string> files;
    const auto [file, isNew] = files.try_emplace(path);
    if (isNew) readFile(path, file->second);
    return file->second;
}

ImFont* addFont(const std::string& path, int size, ImFontConfig config, const ImWchar* ranges) {
    std::string& file = fontFile(path);
    if (file.empty()) return nullptr;
    config.FontDataOwnedByAtlas = false;
    return ImGui::GetIO().Fonts->AddFontFromMemoryTTF(file.data(), int(file.size()), float(size), &config, ranges);
}

ImFont* bake(const std::string& path, int size, const Fallbacks& fallbacks) {
    const int letters = int(std::lround(float(size) * kLettersToLine));
    ImFontConfig config;
    config.OversampleH = 1;  // letters stand on whole pixels, where finer ones would only blur
    config.PixelSnapH = true;
    config.GlyphOffset.y = -std::round(float(letters - size) / 2);
    ImFont* font = addFont(path, letters, config, kOwnLetters);
    config.MergeMode = true;
    for (const auto& [fallback, ranges] : fallbacks) {
        config.FontNo = fallback->index;
        if (font) addFont(fallback->file, letters, config, ranges.Data);
    }
    return font;
}

}  // namespace

const UiFonts& uiFonts() { return gBaked.families; }

bool buildFonts(const std::string& root, float scale) {
    ui::dpi() = scale;
    ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
    atlas.Clear();
    atlas.Flags |= ImFontAtlasFlags_NoPowerOfTwoHeight;
#ifdef KORVANTIS_FREETYPE
    atlas.FontBuilderIO = ImGuiFreeType::GetBuilderForFreeType();
    atlas.FontBuilderFlags = ImGuiFreeTypeBuilderFlags_ForceAutoHint;
#endif
    gBaked = {};
    gStale = false;

    // The ranges must live until the atlas is built.
    const auto fallbacks = fallbackFonts();
    std::array<ImFont*, kFamilyCount> handles{};
    for (int family = 0; family < kFamilyCount; ++family) {
        const std::string file = root + "/resources/fonts/" + kFiles[family];
        gWanted[family].insert(kBodySize);
        for (const float wanted : gWanted[family]) {
            ImFont*& font = gBaked.sizes[family][pixels(wanted)];
            if (!font) font = bake(file, pixels(wanted), fallbacks);
        }
        handles[family] = gBaked.sizes[family][pixels(kBodySize)];
        if (handles[family]) continue;
        // ImGui brings a plain font of its own.
        atlas.Clear();
        gBaked = {};
        ImGui::GetIO().FontDefault = nullptr;
        return false;
    }
    gBaked.families = {handles[0], handles[1], handles[2], handles[3]};
    ImGui::GetIO().FontDefault = handles[0];
    const bool built = atlas.Build();
    for (const auto& sizes : gBaked.sizes)
        for (const auto& [size, font] : sizes) font->FontSize = float(size);
    return built;
}

void needGlyphs(const std::string& text) {
    const ImFont* body = gBaked.families.body;
    const char* at = text.data();
    const char* end = at + text.size();
    while (body && at < end) {
        unsigned letter = 0;
        at += ImTextCharFromUtf8(&letter, at, end);
        if (letter < 0x20 || letter > IM_UNICODE_CODEPOINT_MAX || body->FindGlyphNoFallback(ImWchar(letter))) continue;
        if (gLetters.insert(ImWchar(letter)).second) gStale = true;
    }
}

bool fontsStale() { return gStale; }

ImFont* fontAt(ImFont* family, float px) {
    const int index = familyOf(family);
    const auto& baked = gBaked.sizes[index];
    if (baked.empty()) return ImGui::GetFont();
    const auto above = baked.lower_bound(pixels(px));
    if (above != baked.end() && above->first == pixels(px)) return above->second;
    gWanted[index].insert(px);
    gStale = true;
    return above != baked.end() ? above->second : baked.rbegin()->second;
}
