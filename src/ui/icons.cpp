#include "ui/icons.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "ui/theme.h"

// Pictures are texts in a square of 24 x 24, y down. Letters begin a shape, numbers follow:
//   M x y      start a line        L x y ...   on to further points     Z   close the line
//   B x1 y1 x2 y2 x y   a Bezier curve from the last point
//   O x y r    a circle            A x y r a b   an arc from a to b degrees (0 = right, 90 = down)
//   D x y r    a filled disc
//   P x y ...  a filled convex shape          K   from here on in the background colour        N   in the foreground again
namespace {

const char* const kIcons[] = {
    "M12 5 L12 19 M5 12 L19 12",                                                                                        // Plus
    "M3 18 L3 6 L9 6 L11 8.5 L19 8.5 L19 11 M3 18 L6.5 11 L22 11 L18.5 18 Z",                                           // Open
    "M3.5 11.5 L12 4 L20.5 11.5 M6 9.5 L6 19.5 L18 19.5 L18 9.5 M10 19.5 L10 14 L14 14 L14 19.5",                       // Home
    "M3.5 6.5 L9 4.5 L15 6.5 L20.5 4.5 L20.5 17.5 L15 19.5 L9 17.5 L3.5 19.5 Z M9 4.5 L9 17.5 M15 6.5 L15 19.5",        // Map
    "M4 4 L11 4 L11 11 L4 11 Z M13 4 L20 4 L20 11 L13 11 Z M4 13 L11 13 L11 20 L4 20 Z M13 13 L20 13 L20 20 L13 20 Z",  // Project
    "M4 7 L9 7 M14 7 L20 7 O11.5 7 2.5 M4 17 L10 17 M15 17 L20 17 O12.5 17 2.5 M4 12 L20 12",  // Settings
    "O12 12 8.5 M12 11 L12 16.5 D12 7.8 1.1",                                                  // Info
    "O10.5 10.5 6 M15 15 L20 20",                                                              // Search
    "M19.5 12 L5 12 M11 6 L5 12 L11 18",                                                       // Back
    "M4.5 7 L19.5 7 M9 7 L9 4.5 L15 4.5 L15 7 M6.5 7 L7.5 19.5 L16.5 19.5 L17.5 7 M10.3 10.5 L10.6 16 M13.7 10.5 L13.4 "
    "16",                                                                                            // Delete
    "A12 12 8 -150 150 M5.2 3.8 L5 8.2 L9.4 8.4 M12 7.5 L12 12 L15 14",                              // Recover
    "M10 4.5 L4.5 4.5 L4.5 19.5 L10 19.5 M9.5 12 L20 12 M15.5 7.5 L20 12 L15.5 16.5",                // Leave
    "M5 5 L19 5 L19 19 L5 19 Z D8.7 8.7 1.3 D15.3 8.7 1.3 D12 12 1.3 D8.7 15.3 1.3 D15.3 15.3 1.3",  // Dice
    "M4.5 19.5 L5.5 15 L16 4.5 L19.5 8 L9 18.5 Z M13.5 7 L17 10.5",                                  // Edit
    "M8.5 8.5 L19.5 8.5 L19.5 19.5 L8.5 19.5 Z M15.5 8.5 L15.5 4.5 L4.5 4.5 L4.5 15.5 L8.5 15.5",    // Copy
    "M2.5 12 B6 5.5 18 5.5 21.5 12 B18 18.5 6 18.5 2.5 12 O12 12 3.2",                               // Eye
    "M4.5 12.5 L10 18 L19.5 7",                                                                      // Tick
    "M6 4 L4 20 M12 4 L12 7 M12 10 L12 13 M18 4 L18.9 11 P11 13 L19.5 16.5 L15.8 17.6 L14.6 21.3",   // LanePick
    "M8 4 L4 20 M16 4 L20 20 M12 4.5 L12 7.5 M12 10.5 L12 13.5 M12 16.5 L12 19.5",                   // Road
    "M3.5 16 L3.5 12.5 L6 11.5 L8 7.5 L16 7.5 L18 11.5 L20.5 12.5 L20.5 16 Z M6 11.5 L18 11.5 O7.5 16.5 1.8 O16.5 16.5 "
    "1.8",                                                                                                   // Car
    "M3 19 L9.5 7.5 L13.5 14 L15.5 11 L21 19 Z M7.6 11 L9.7 12.6 L11.6 10.9",                                // Terrain
    "M3 9 B6 6 8 6 11.5 9 B15 12 17 12 21 9 M3 15 B6 12 8 12 11.5 15 B15 18 17 18 21 15",                    // Water
    "M12 20.5 L12 13 M12 3.5 B5 5 4.5 14 9 14.5 L15 14.5 B19.5 14 19 5 12 3.5 M12 15.5 L15 12.5",            // Tree
    "M12 3.5 L19.5 7.8 L19.5 16.2 L12 20.5 L4.5 16.2 L4.5 7.8 Z M4.5 7.8 L12 12 L19.5 7.8 M12 12 L12 20.5",  // View3D
    "M4.5 4.5 L19.5 4.5 L19.5 19.5 L4.5 19.5 Z M9.5 4.5 L9.5 19.5 M14.5 4.5 L14.5 19.5 M4.5 9.5 L19.5 9.5 M4.5 14.5 "
    "L19.5 14.5",                                                                   // Grid
    "M18.5 5.5 L4.5 18.5 L20 18.5 A4.5 18.5 9.5 -43 0",                             // Angle
    "M8.5 5 L4.5 9 L8.5 13 M4.5 9 L14.5 9 A14.5 14 5 -90 90 M14.5 19 L9.5 19",      // Undo
    "M15.5 5 L19.5 9 L15.5 13 M19.5 9 L9.5 9 A9.5 14 5 -90 -270 M9.5 19 L14.5 19",  // Redo
    "M12 20 L12 4.5 M6 10.5 L12 4.5 L18 10.5",                                      // Up
    "M12 4 L12 19.5 M6 13.5 L12 19.5 L18 13.5",                                     // Down
    "M7.5 3 L7.5 7.5 L3 7.5 M16.5 3 L16.5 7.5 L21 7.5 M7.5 21 L7.5 16.5 L3 16.5 M16.5 21 L16.5 16.5 L21 16.5 M12 3 L12 6 M12 18 "
    "L12 21 M3 12 L6 12 M18 12 L21 12",                                                                    // Junction
    "M20 7.5 L16.5 9 L15 7.5 L16.5 4 B12 3 9.5 7 11 10.5 L4 17.5 L6.5 20 L13.5 13 B17 14.5 21 12 20 7.5",  // Wrench
    "M7.5 20 L7.5 5 M3.5 9 L7.5 5 L11.5 9 M16.5 4 L16.5 19 M12.5 15 L16.5 19 L20.5 15",                    // SwapDirection
    "O12 12 8.5 M6 6 L18 18",                                                                              // NotAllowed
    "M3.5 16 L16 3.5 L20.5 8 L8 20.5 Z M7 12.5 L9 14.5 M10 9.5 L11.4 10.9 M13 6.5 L15 8.5",                // Ruler
    "O12 12 8.5 M12 6.8 L12 12 L15.6 14.2",                                                                // History
    "M12 4 L20.5 8.5 L12 13 L3.5 8.5 Z M3.5 12.3 L12 16.8 L20.5 12.3 M3.5 16 L12 20.5 L20.5 16",           // Layers
    "M4 5 L20 5 L20 19 L4 19 Z M7.5 9.5 L10 12 L7.5 14.5 M12 14.5 L16.5 14.5",                             // Palette
    "M12 3 L12 21 M9.5 5.5 L4 5.5 L4 18.5 L9.5 18.5 M14.5 5.5 L16.5 5.5 M19 5.5 L20 5.5 L20 7.5 M20 10.5 L20 13.5 M20 16.5 L20 "
    "18.5 L19 18.5 M16.5 18.5 L14.5 18.5",                                                        // Compare
    "M7.5 5 L18.5 12 L7.5 19 Z",                                                                  // Play
    "M7 4 L17 4 L17 20 L7 20 Z M10 2.8 L14 2.8 L14 5.2 L10 5.2 Z M9.3 12.5 L11.3 14.5 L14.8 10",  // SelfTest
};
static_assert(std::size(kIcons) == size_t(ui::Icon::Count));

const char* const kToolArt[] = {
    "P6 3 L18.5 14.3 L6 15.3 P6 8 L11.2 14.9 L6 19.5 P9.5 13.3 L12.2 12.1 L15.9 20 L13.2 21.2",  // Select
    "P8 3 L16 3 L21 21 L3 21 K P11.4 5 L12.6 5 L12.8 8.5 L11.2 8.5 P11.1 11 L12.9 11 L13.1 14.5 L10.9 14.5 P10.8 17 L13.2 17 "
    "L13.4 21 "
    "L10.6 21",  // Roads
    "P4 20 L4 10 L11 6 L11 20 P12.5 20 L12.5 11 L20 11 L20 20 K P6 12 L8.5 12 L8.5 14 L6 14 P6 16 L8.5 16 L8.5 18 L6 18 P15 14 "
    "L17.5 "
    "14 L17.5 16 L15 16",                                                                                      // Prop
    "P2.5 20 L9.5 4.5 L16.5 20 P12 20 L17 10.5 L22 20 K M5.6 10.6 L7.8 12.4 L9.5 10.6 L11.2 12.4 L13.4 10.6",  // Terrain
    "D12 14.6 5.8 P12 2.8 L16.9 11.5 L7.1 11.5 K A12 14.4 3.4 20 100",                                         // Water
    "P11 14 L13 14 L13 21 L11 21 D12 7.5 4.2 D8.3 11.3 3.8 D15.7 11.3 3.8 D12 12 3.6",                         // Foliage
    "P5 6.5 L19 6.5 L19 8.5 L5 8.5 P9.5 4 L14.5 4 L14.5 6.5 L9.5 6.5 P6.3 9.8 L17.7 9.8 L16.7 20.5 L7.3 20.5 K M10 12.3 L10.3 18 "
    "M14 "
    "12.3 L13.7 18",  // Delete
    "P4 3 L20 3 L20 21 L4 21 K P9 3 L9.8 3 L9.8 21 L9 21 P14.2 4.5 L15 4.5 L15 8.5 L14.2 8.5 P14.2 11 L15 11 L15 15 L14.2 15 "
    "P14.2 "
    "17.5 L15 17.5 L15 21 L14.2 21",                                                                              // Lanes
    "P2.5 6 L21.5 6 L21.5 9.5 L2.5 9.5 P6 9.5 L9 9.5 L8.6 20.5 L6.4 20.5 P15 9.5 L18 9.5 L17.6 20.5 L15.4 20.5",  // Piers
    "P2.5 6 L21.5 6 L21.5 13.5 L2.5 13.5 P5 13.5 L7.5 13.5 L7.5 20.5 L5 20.5 P16.5 13.5 L19 13.5 L19 20.5 L16.5 20.5 K P6.5 7.5 "
    "L9 7.5 L6.5 12 L4 12 P12.2 7.5 L14.7 7.5 L12.2 12 L9.7 12 P17.9 7.5 L20.4 7.5 L17.9 12 L15.4 12",  // Barriers
    "D12 12 9 P3 12 L21 12 L21 20.5 L3 20.5 K D12 13 5.5 P6.5 13 L17.5 13 L17.5 20.5 L6.5 20.5 N M12 15 L12 16.5 M12 18.5 L12 "
    "20.5",                                                             // Tunnels
    "P8 2.5 L16 2.5 L16 21.5 L8 21.5 K D12 6.5 2 D12 12 2 D12 17.5 2",  // Traffic
    "P3 4 L21 4 L21 20 L3 20 K P10 8.5 L16 12 L10 15.5 P5 5.5 L6.5 5.5 L6.5 7 L5 7 P5 17 L6.5 17 L6.5 18.5 L5 18.5 P17.5 5.5 L19 "
    "5.5 "
    "L19 7 L17.5 7 P17.5 17 L19 17 L19 18.5 L17.5 18.5",  // Scenarios
};
static_assert(std::size(kToolArt) == size_t(ui::ToolArt::Count));

// Draws one picture text into a square around a centre.
class Pen {
public:
    Pen(ImDrawList* list, ImVec2 centre, float size, ImU32 foreground, ImU32 background, float lineWidth)
        : list_(list),
          origin_(centre.x - size / 2, centre.y - size / 2),
          scale_(size / 24),
          foreground_(foreground),
          background_(background),
          colour_(foreground),
          lineWidth_(lineWidth) {}

    void draw(const char* picture) {
        for (at_ = picture; *at_;) {
            const char command = *at_++;
            if (command != ' ') shape(command);
        }
        endLine(false);
    }

private:
    void shape(char command) {
        switch (command) {
            case 'M':
                endLine(false);
                list_->PathLineTo(point());
                break;
            case 'L':
                list_->PathLineTo(point());
                break;
            case 'B': {
                const ImVec2 p1 = point(), p2 = point(), p3 = point();
                list_->PathBezierCubicCurveTo(p1, p2, p3);
                break;
            }
            case 'Z':
                endLine(true);
                break;
            case 'O': {
                endLine(false);
                const ImVec2 centre = point();
                list_->AddCircle(centre, number() * scale_, colour_, 0, lineWidth_);
                break;
            }
            case 'A': {
                endLine(false);
                const ImVec2 centre = point();
                const float radius = number() * scale_;
                const float from = number(), to = number();
                list_->PathArcTo(centre, radius, from * kDegree, to * kDegree, 24);
                break;
            }
            case 'D': {
                endLine(false);
                const ImVec2 centre = point();
                list_->AddCircleFilled(centre, number() * scale_, colour_);
                break;
            }
            case 'P':
                endLine(false);
                filled_ = true;
                list_->PathLineTo(point());
                break;
            case 'K':
            case 'N':
                endLine(false);
                colour_ = command == 'K' ? background_ : foreground_;
                break;
        }
    }

    void endLine(bool closed) {
        if (filled_)
            fill();
        else if (list_->_Path.Size > 1)
            list_->PathStroke(colour_, closed ? ImDrawFlags_Closed : 0, lineWidth_);
        list_->PathClear();
        filled_ = false;
    }

    // ImGui smooths the edges of a shape only when its points run clockwise.
    void fill() {
        ImVector<ImVec2>& path = list_->_Path;
        float area = 0;
        for (int i = 0; i < path.Size; ++i) {
            const ImVec2 &a = path[i], &b = path[(i + 1) % path.Size];
            area += a.x * b.y - b.x * a.y;
        }
        if (area < 0) std::reverse(path.begin(), path.end());
        list_->PathFillConvex(colour_);
    }

    float number() {
        char* end = nullptr;
        const float value = std::strtof(at_, &end);
        at_ = end;
        return value;
    }

    ImVec2 point() {
        const float x = number(), y = number();
        return ImVec2(origin_.x + x * scale_, origin_.y + y * scale_);
    }

    static constexpr float kDegree = 0.017453292f;

    ImDrawList* list_;
    ImVec2 origin_;
    float scale_;
    ImU32 foreground_, background_, colour_;
    float lineWidth_;
    bool filled_ = false;
    const char* at_ = nullptr;
};

}  // namespace

namespace ui {

void drawIcon(ImDrawList* list, Icon icon, ImVec2 centre, float size, ImU32 colour, float lineWidth) {
    const int index = std::clamp(int(icon), 0, int(Icon::Count) - 1);
    Pen(list, centre, size, colour, 0, lineWidth).draw(kIcons[index]);
}

void drawToolArt(ImDrawList* list, ToolArt art, ImVec2 centre, float size, ImU32 foreground, ImU32 background) {
    const int index = std::clamp(int(art), 0, int(ToolArt::Count) - 1);
    Pen(list, centre, size, foreground, background, std::max(1.f, size / 16)).draw(kToolArt[index]);
}

void drawSeverityMark(ImDrawList* list, ImVec2 centre, float radius, int severity, float alpha) {
    const ImU32 colour = (severityColour(severity) & ~IM_COL32_A_MASK) | ImU32(alpha * 255) << IM_COL32_A_SHIFT;
    if (severity <= 0)
        list->AddCircleFilled(centre, radius, colour);
    else if (severity == 1)
        list->AddTriangleFilled(ImVec2(centre.x, centre.y - radius), ImVec2(centre.x + radius, centre.y + 0.8f * radius),
                                ImVec2(centre.x - radius, centre.y + 0.8f * radius), colour);
    else
        list->AddRectFilled(ImVec2(centre.x - 0.8f * radius, centre.y - 0.8f * radius),
                            ImVec2(centre.x + 0.8f * radius, centre.y + 0.8f * radius), colour, 0.35f * radius);
}

}  // namespace ui
