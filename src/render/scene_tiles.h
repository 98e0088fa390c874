#pragma once
// Roads and junctions merged by place, so that a city takes a few dozen draw calls. The merged buffers are copied on the graphics
// card from what the geometry cache uploaded; an edit copies only the tiles it touched.

#include <cstdint>
#include <glm/vec3.hpp>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "geometry/geo_cache.h"
#include "render/frustum.h"
#include "render/instance_tiles.h"

struct FrameStats;

class SceneTiles {
public:
    enum Layer { Surface, Paint, Signs, kLayerCount };

    void refresh(const GeoCache& geo);
    void draw(Layer layer, const Frustum& frustum, FrameStats& stats) const;
    void release();

    InstanceTiles furniture;  // street lights, trees and signal heads

private:
    struct Merged {
        uint32_t vao = 0, vbo = 0, ibo = 0;
        std::vector<int> counts;
        std::vector<const void*> offsets;
        std::vector<int> bases;
        int64_t triangles = 0;
    };
    struct Tile {
        std::unordered_set<uint64_t> members;  // road ids, and node ids with `kNodeBit`
        Merged layers[kLayerCount];
        glm::vec3 boundsMin{0}, boundsMax{0};
    };
    struct Member {
        int version = 0;
        uint64_t tile = 0;
    };

    void noteRoad(uint32_t id, const GeoCache& geo);  // as it is now, if it still is
    void noteNode(uint32_t id, const GeoCache& geo);
    void note(uint64_t member, int version, const glm::vec3& centre);
    void drop(uint64_t member);
    void rebuild(Tile& tile, uint64_t key, const GeoCache& geo);
    static void merge(Merged& merged, const std::vector<const GpuMesh*>& meshes, const std::vector<size_t>& vertexBytes,
                      int vertexSize);
    static void destroy(Merged& merged);

    std::unordered_map<uint64_t, Tile> tiles_;
    std::unordered_map<uint64_t, Member> members_;
    std::unordered_set<uint64_t> dirty_;
    uint64_t generation_ = 0;
};
