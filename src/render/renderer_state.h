#pragma once
// What the renderer keeps between frames. Only the files that make up `Renderer` include this.

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>

#include "render/daylight.h"
#include "render/frustum.h"
#include "render/gl_program.h"
#include "render/picture_target.h"
#include "render/renderer.h"
#include "render/scene_tiles.h"
#include "render/shadow_map.h"
#include "render/tunnel_cuts.h"

// What was merged for one geometry cache.
struct MapScene {
    SceneTiles tiles;
    InstanceTiles props;
    TunnelCuts tunnels;
    uint64_t propStamp = 0;
    std::unordered_map<uint64_t, uint64_t> propTiles;  // the stamp of each one's props
    uint64_t shadowStamp = 0;

    void release() {
        tiles.release();
        props.clear();
        tunnels.release();
    }
};

struct Renderer::State {
    GlProgram surface, water, paint, paintLabels, model, sky, outline, plain, underlay;
    uint32_t asphalt = 0, concrete = 0, soil = 0;  // textures
    uint32_t noVertices = 0;                       // vertex array of passes that fill the picture
    PictureTarget target;
    ShadowMap shadows;
    std::unordered_map<const GeoCache*, std::unique_ptr<MapScene>> maps;
    std::pair<const void*, bool> shadowCasters;  // the map that the shadows are of, and whether its props throw any
    std::string shownKey;                        // all that the last picture depends on
    bool finished = false;

    GpuMesh previewSurface, previewPaint, previewSigns, emphasis;
    uint32_t overlayVao = 0, overlayVbo = 0, overlayIbo = 0;
    std::unordered_map<int, uint32_t> thumbnails;
    uint32_t thumbnailFramebuffer = 0, thumbnailDepth = 0;
};

// One frame on its way: what every pass needs to know.
struct Frame {
    Renderer& renderer;
    Renderer::State& state;
    MapScene& scene;
    const Camera& camera;
    const Network& map;
    const GeoCache& geo;
    const RenderSettings& settings;
    const Highlight& highlight;
    const MeshData* preview;
    Daylight light;
    int look;
    glm::mat4 view, proj;
    Frustum frustum;
};

void drawScene(Frame& frame);

// One model, seen from above its front corner, into the framebuffer that is bound.
void drawThumbnail(Renderer::State& state, ModelLib& library, int index, const Model& model);
