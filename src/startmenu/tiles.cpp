// A grid of maps and projects: a picture, a name, and what to know before opening it.

#include <imgui_internal.h>

#include <algorithm>
#include <cmath>

#include "startmenu/start_menu.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kGap = 18;               // between tiles
constexpr float kPictureHeight = 0.64f;  // of the tile's width
constexpr float kTextHeight = 58;
constexpr float kRounding = 6;
constexpr float kTooltipDelay = 0.5f;  // s: it covers the neighbours

const ImVec4 kNoPictureInk(0.47f, 0.51f, 0.59f, 1);

struct Box {
    ImVec2 min, max;

    ImVec2 middle() const { return ImVec2((min.x + max.x) / 2, (min.y + max.y) / 2); }
    Box grown(float by) const { return {ImVec2(min.x - by, min.y - by), ImVec2(max.x + by, max.y + by)}; }
};

void centredText(ImDrawList* list, const Box& box, ImU32 colour, const char* text) {
    const ImVec2 size = ImGui::CalcTextSize(text), middle = box.middle();
    list->AddText(ImVec2(std::floor(middle.x - size.x / 2), std::floor(middle.y - size.y / 2)), colour, text);
}

// A sheen that wanders over squared paper.
void drawLoading(ImDrawList* list, const Box& box) {
    const ui::Blueprint& paper = ui::blueprint();
    const ImU32 grid = ui::packed(paper.minorGrid);
    for (float x = box.min.x + scaled(12); x < box.max.x; x += scaled(16))
        list->AddLine(ImVec2(x, box.min.y), ImVec2(x, box.max.y), grid);
    for (float y = box.min.y + scaled(12); y < box.max.y; y += scaled(16))
        list->AddLine(ImVec2(box.min.x, y), ImVec2(box.max.x, y), grid);

    const float way = float(std::fmod(0.8 * ImGui::GetTime(), 1.4)) - 0.2f;
    const float x = box.min.x + way * (box.max.x - box.min.x);
    const ImVec2 from(std::max(x - scaled(60), box.min.x), box.min.y), to(std::min(x + scaled(60), box.max.x), box.max.y);
    const ImU32 clear = ui::packed(paper.paper, 0), full = ui::packed(paper.paper, 0.6f);
    if (from.x < to.x) list->AddRectFilledMultiColor(from, to, clear, full, full, clear);
}

void badge(ImDrawList* list, ImVec2 at, float width, ImU32 fill, ImU32 ink, const char* label, float indent) {
    const float height = scaled(20);
    list->AddRectFilled(at, ImVec2(at.x + width, at.y + height), fill, scaled(4));
    const ImVec2 text = textSize(uiFonts().semibold, 11.5f, label);
    textAt(list, ImVec2(at.x + indent, at.y + (height - text.y) / 2), uiFonts().semibold, 11.5f, ink, label);
}

void kindBadge(ImDrawList* list, const Box& picture, bool project) {
    const char* label = project ? "PROJECT" : "MAP";
    const ImVec2 at(picture.min.x + scaled(8), picture.min.y + scaled(8));
    badge(list, at, textSize(uiFonts().semibold, 11.5f, label).x + scaled(31), IM_COL32(0, 0, 0, 205), IM_COL32_WHITE, label,
          scaled(24));
    ui::drawIcon(list, project ? ui::Icon::Project : ui::Icon::Map, ImVec2(at.x + scaled(13), at.y + scaled(10)), scaled(12),
                 IM_COL32_WHITE, scaled(1.3f));
}

void openBadge(ImDrawList* list, const Box& picture, bool unsaved) {
    const char* label = unsaved ? "EDITED" : "OPEN";
    const float width = textSize(uiFonts().semibold, 11.5f, label).x + scaled(14);
    badge(list, ImVec2(picture.max.x - scaled(8) - width, picture.min.y + scaled(8)), width, ui::packed(ui::kAccent),
          ui::packed(ui::kOnAccent), label, scaled(7));
}

void outline(ImDrawList* list, const Box& picture, bool selected, bool hovered) {
    const Box box = selected ? picture.grown(1) : picture;
    const ImU32 colour = selected ? ui::packed(ui::kAccent) : hovered ? ui::packed(ui::kAccent, 0.6f) : ui::packed(ui::kLine);
    list->AddRect(box.min, box.max, colour, scaled(kRounding), 0, scaled(selected ? 2.5f : hovered ? 1.5f : 1));
}

constexpr float kCaptionSize = 13;  // px

std::string caption(const std::string& contents, const StartItem& item, float room) {
    const std::string when = ui::relativeTime(item.opened > 0 ? item.opened : item.modified);
    if (when.empty()) return contents;
    const std::string start = contents + (contents.empty() ? "" : "  ·  ");
    const std::string whole = start + (item.opened > 0 ? "opened " : "edited ") + when;
    return textSize(uiFonts().body, kCaptionSize, whole.c_str()).x <= room ? whole : start + when;
}

}  // namespace

void StartMenu::tileGrid(const char* id, const std::vector<const StartItem*>& items, float minWidth, int maxRows,
                         NewTile newKind) {
    const float room = ImGui::GetContentRegionAvail().x, space = scaled(kGap);
    const int first = newKind == NewTile::None ? 0 : 1;
    gridColumns = std::max(1, int((room + space) / (scaled(minWidth) + space)));
    int cells = int(items.size()) + first;
    if (maxRows > 0) cells = std::min(cells, maxRows * gridColumns);

    const float width = std::max(1.f, std::floor((room - space * float(gridColumns - 1)) / float(gridColumns)));
    const ImVec2 size(width, std::floor(kPictureHeight * width) + scaled(kTextHeight)), at = ImGui::GetCursorScreenPos();
    ImGui::PushID(id);
    for (int i = 0; i < cells; ++i) {
        ImGui::SetCursorScreenPos(ImVec2(at.x + float(i % gridColumns) * (width + space),  //
                                         at.y + float(i / gridColumns) * (size.y + space)));
        if (i < first) {
            newTile(newKind == NewTile::Project, size);
        } else {
            navPaths.push_back(items[size_t(i - first)]->path);
            tile(*items[size_t(i - first)], size);
        }
    }
    ImGui::PopID();
}

void StartMenu::newTile(bool project, ImVec2 size) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const Box picture = {at, ImVec2(at.x + size.x, at.y + std::floor(kPictureHeight * size.x))};
    const bool clicked = ImGui::InvisibleButton("##new", size), hovered = ImGui::IsItemHovered();

    ImDrawList* list = ImGui::GetWindowDrawList();
    if (hovered) list->AddRectFilled(picture.min, picture.max, ui::packed(ui::kCardHover), scaled(kRounding));
    const ImU32 line = ui::packed(hovered ? ui::kAccent : ui::kTextFaint);
    const ImVec2 corners[] = {picture.min, ImVec2(picture.max.x, picture.min.y), picture.max,
                              ImVec2(picture.min.x, picture.max.y)};
    for (int i = 0; i < 4; ++i) dashedLine(list, corners[i], corners[(i + 1) % 4], line);
    list->AddCircleFilled(picture.middle(), scaled(26), ui::packed(hovered ? ui::kAccent : ui::kFrame), 48);
    ui::drawIcon(list, ui::Icon::Plus, picture.middle(), scaled(22), ui::packed(hovered ? ui::kOnAccent : ui::kText),
                 scaled(2.2f));

    textAt(list, ImVec2(at.x, picture.max.y + scaled(9)), uiFonts().semibold, 15, ui::packed(ui::kText),
           project ? "New project" : "New map", size.x);
    textAt(list, ImVec2(at.x, picture.max.y + scaled(31)), uiFonts().body, 13, ui::packed(ui::kTextDim),
           project ? "Arrange several maps together" : "Start from a terrain template", size.x);
    if (hovered) ImGui::SetMouseCursor(ImGuiMouseCursor_Hand);
    if (clicked) project ? beginNewProject() : beginNewMap();
}

void StartMenu::tile(const StartItem& item, ImVec2 size) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const Box picture = {at, ImVec2(at.x + size.x, at.y + std::floor(kPictureHeight * size.x))};
    ImGui::PushID(item.path.c_str());
    const bool clicked =
        ImGui::InvisibleButton("##tile", size, ImGuiButtonFlags_MouseButtonLeft | ImGuiButtonFlags_MouseButtonRight);
    const bool hovered = ImGui::IsItemHovered();
    if (clicked) selectedPath = item.path;
    if (hovered && ImGui::IsMouseDoubleClicked(ImGuiMouseButton_Left)) open(item.path);
    if (clicked && ImGui::IsMouseReleased(ImGuiMouseButton_Right)) ImGui::OpenPopup("ctx");
    const bool selected = item.path == selectedPath;
    if (selected && scrollToSelected) {
        ImGui::SetScrollHereY(0.5f);
        scrollToSelected = false;
    }
    if (hovered && !ImGui::IsPopupOpen("ctx") && GImGui->HoveredIdTimer > kTooltipDelay) {
        needGlyphs(item.path);
        ImGui::SetTooltip("%s\nDouble-click or Enter to open, right-click for more", item.path.c_str());
    }
    // A tile out of sight needs no picture yet.
    if (ImGui::IsItemVisible()) drawTile(item, picture.min, picture.max, hovered);
    itemContextMenu(item);
    ImGui::PopID();
}

void StartMenu::drawTile(const StartItem& item, ImVec2 min, ImVec2 max, bool hovered) {
    const Box picture = {min, max};
    const PreviewCache::Entry& preview = cache.get(item.path, item.project);
    ImDrawList* list = ImGui::GetWindowDrawList();
    // Where the map does not fill the tile, its ground goes on.
    const ImU32 paper = ui::packed(ui::bpAdapt(item.project ? kProjectPaper : kMapPaper));
    list->AddRectFilled(min, max, preview.ready ? preview.ground : paper, scaled(kRounding));
    const Box inner = picture.grown(-scaled(2));
    if (preview.ready) {
        drawContained(list, {preview.texture, preview.width, preview.height}, inner.min, inner.max);
    } else if (preview.failed) {
        centredText(list, picture, ui::packed(ui::bpAdapt(kNoPictureInk)), "Preview unavailable");
    } else {
        drawLoading(list, inner);
        tilesLoading = true;
    }
    outline(list, picture, item.path == selectedPath, hovered);
    kindBadge(list, picture, item.project);
    if (isOpenDocument(item)) openBadge(list, picture, state.unsaved);

    textAt(list, ImVec2(min.x, max.y + scaled(9)), uiFonts().semibold, 15, ui::packed(ui::kText), item.name, max.x - min.x);
    textAt(list, ImVec2(min.x, max.y + scaled(31)), uiFonts().body, kCaptionSize, ui::packed(ui::kTextDim),
           caption(preview.caption, item, max.x - min.x), max.x - min.x);
}
