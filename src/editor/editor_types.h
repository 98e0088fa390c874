#pragma once
// The small records that the editor's tools, panels and overlays share.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>
#include <vector>

#include "model/profile.h"
#include "project/project.h"

enum class EditorMode : int { View, Edit, Project };

// In the order of the tool rail.
enum class Tool : int {
    Select,
    Roads,
    Lanes,
    Piers,
    Barriers,
    Tunnels,
    Traffic,
    Scenarios,
    Prop,
    Terrain,
    Water,
    Foliage,
    Delete,
};
inline constexpr int kToolCount = 13;

enum class SelKind : int { None, Node, Road, CurvePoint, Decal, Prop, Sign, Lane, Pier, Tunnel, Barrier, Area };

// One selected element. A curve point or lane carries its road's id and its own index.
struct Sel {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int index = -1;

    bool operator==(const Sel&) const = default;
};

// What lies under the pointer.
struct Hit {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int index = -1;
    glm::vec3 point{0};
    float s = 0, t = 0;  // on its road
    float dist = 1e30f;  // decides between candidates

    Sel sel() const { return {kind, id, index}; }
};

struct Ray {
    glm::vec3 origin;  // on the near plane
    glm::vec3 dir;     // unit length
};

// What a click does with the Lanes tool.
enum class LanesMode : int { Pick, Change, Width, Ramps, Join, Paint, Areas };

// A stretch of one lane boundary; 0 is the road's left edge.
struct PaintStroke {
    bool active = false;
    uint32_t road = 0;
    int edge = -1;
    float from = 0, to = 0;
};

// The edge of a lane that is being widened or narrowed.
struct WidthEdit {
    bool hover = false, dragging = false;
    uint32_t road = 0;
    int lane = -1;
    int side = 1;  // -1 the lane's left boundary, +1 its right one
    float s = 0, t = 0;
    bool onPoint = false;  // a width point lies at `s`
};

// An end of a tunnel or barrier: 0 the one at the lower station, 1 the other.
struct EndHandleRef {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int end = -1;
};

// What the row under the pointer in the Traffic inspector stands for.
struct TrafficHover {
    enum Kind : int { Nothing, Lane, Road, Approach, Movement };

    int kind = Nothing;
    uint32_t node = 0;
    uint32_t from = 0, to = 0;  // roads
    int lane = -1;
};

// What the project view shows of a map, made anew when the project's copy of it was replaced.
struct Minimap {
    std::shared_ptr<Network> network;
    uint32_t texture = 0;  // GL name
    std::vector<BindingPoint> ends;
};

// The project from above, and what the mouse does there. Points lie on the project's plane.
struct ProjectCanvas {
    glm::vec2 centre{0};
    float scale = 0;  // px per metre; 0 = as it fits all maps
    bool moving = false, proposing = false, panning = false;
    glm::vec2 pressed{0}, pressedPx{0};  // where the left button went down
    glm::vec2 before{0};                 // offset of the map that is being moved
};

// A map that is being laid out in a project.
struct NewWorld {
    bool shown = false;
    Rect2 rect;
    char name[64] = "world";
    MapTemplate kind{};
    uint32_t seed = 1;
    bool blends = true;  // its edges go on with the neighbours' ground
};
