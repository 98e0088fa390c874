#pragma once
// Meshes as the geometry builders make them: lit surfaces, paint, sign faces and placed models. The renderer uploads the
// vertex records byte for byte, the exporters read them.

#include <array>
#include <cstddef>
#include <cstdint>
#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <vector>

#include "model/semantics.h"
#include "model/vocabulary.h"

struct SurfVtx {
    glm::vec3 pos;
    glm::vec3 normal;
    glm::vec3 tint;  // water: x is the depth in metres
    float material;  // `kMaterial...`
};
static_assert(sizeof(SurfVtx) == 40);

// How paint reads its texture: dashed when params.z > 0 (dash y, gap z, metres of uv.x), else repeating every params.x
// metres when that is set, else stretched once. params.w > 0.5 marks the back of a sign.
struct MarkVtx {
    glm::vec3 pos;
    glm::vec3 normal;
    glm::vec2 uv;
    glm::vec4 rect;  // x, y, width, height in the texture
    glm::vec4 params;
    glm::vec4 tint;
};
static_assert(sizeof(MarkVtx) == 80);

// One painted thing, such as a lane line between two stations: a range of the mesh's paint indices.
struct MarkTag {
    uint32_t first = 0, end = 0;  // into `markIndices`
    uint8_t kind = 0;             // `MarkKind`
    uint8_t pattern = 0;          // `Marking` of a lane line
    uint8_t turns = 0;            // `Turn` bits of an arrow
    uint8_t decal = 255;          // `DecalKind`, 255 = none
    uint8_t yellow = 0;
    uint32_t road = 0, node = 0;
    int16_t lane = -1;        // boundary of a line, lane of a symbol
    float s0 = 0, s1 = 0;     // stations
    float width = 0;          // m
    float dash = 0, gap = 0;  // m
    float heading = 0;        // degrees from the road's direction in which a symbol or waiting line is read

    bool operator==(const MarkTag&) const = default;
};

struct Instance {
    int model = -1;  // index in the asset catalogue; -1 draws nothing
    glm::mat4 transform{1};
};

struct MeshData {
    std::vector<SurfVtx> surfVerts;
    std::vector<uint32_t> surfIndices;
    std::vector<MarkVtx> markVerts;  // textured from the road-marking atlas
    std::vector<uint32_t> markIndices;
    std::vector<MarkTag> tags;
    std::vector<Instance> instances;
    std::vector<MarkVtx> signVerts;  // textured from the sign atlas
    std::vector<uint32_t> signIndices;

    void clear();  // keeps the memory
};

inline constexpr glm::vec3 kUp{0, 1, 0};
inline constexpr glm::vec4 kTintPaint{1, 1, 1, 1};
inline constexpr glm::vec3 kCurbTint{1.05f, 1.05f, 1.03f};
inline constexpr float kSlabDepth = 0.8f;  // m, from a road's surface to its underside
// Concrete in one of these two colours is a bridge to the semantic look and the exporters.
inline constexpr glm::vec3 kSideTint{0.78f, 0.78f, 0.76f};
inline constexpr glm::vec3 kUnderTint{0.55f, 0.55f, 0.55f};
// These, too, tell the exporters what a surface is.
inline constexpr glm::vec3 kRailTint{0.55f, 0.56f, 0.60f};  // of a tramway
inline constexpr glm::vec3 kSignPostTint{0.62f, 0.63f, 0.65f};
inline constexpr glm::vec3 kTunnelTint{0.72f, 0.72f, 0.70f};
// Line paint in the 1024-pixel road-marking atlas.
inline constexpr glm::vec4 kRectWhite{0, 18 / 1024.f, 1, 40 / 1024.f};
inline constexpr glm::vec4 kRectYellow{0, 480 / 1024.f, 1, 25 / 1024.f};
inline constexpr glm::vec4 kRectStripe{36 / 1024.f, 160 / 1024.f, 58 / 1024.f, 296 / 1024.f};

// What this thread is building; a `TagScope` copies it into its tag. Set by a `TagContext`.
extern constinit thread_local uint32_t gTagRoad;
extern constinit thread_local uint32_t gTagNode;
extern constinit thread_local int gTagLane;

// While it lives, what this thread paints belongs to the road, or to one of its lanes.
class TagContext {
public:
    explicit TagContext(uint32_t road, int lane = -1);
    ~TagContext();
    TagContext(const TagContext&) = delete;
    TagContext& operator=(const TagContext&) = delete;

private:
    const uint32_t outerRoad_, outerNode_;
    const int outerLane_;
};

uint32_t addV(MeshData& mesh, const glm::vec3& pos, const glm::vec3& normal, const glm::vec3& tint, int material);
uint32_t addM(MeshData& mesh, const glm::vec3& pos, const glm::vec3& normal, const glm::vec2& uv, const glm::vec4& rect,
              const glm::vec4& params);

// Two triangles over four corners, which follow one another round the quad.
void addQuad(MeshData& mesh, const std::array<glm::vec3, 4>& corners, const glm::vec3& normal, const glm::vec3& tint,
             int material);

// An upright box without a bottom. The axes are horizontal directions of any length.
void box(MeshData& mesh, const glm::vec3& centre, const glm::vec3& axisA, const glm::vec3& axisB, float halfA, float halfB,
         float bottom, float top, const glm::vec3& colour, int material);

// Tags the paint that is added while it lives. `tag` may still be filled in meanwhile.
class TagScope {
public:
    explicit TagScope(MeshData& mesh, const MarkTag& fields = {});
    ~TagScope();
    TagScope(const TagScope&) = delete;
    TagScope& operator=(const TagScope&) = delete;

    MarkTag tag;

private:
    MeshData& mesh_;
};
