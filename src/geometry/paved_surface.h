#pragma once
// What cars drive on in a junction and around it, for whoever needs heights there without the meshes of the roads.

#include <array>
#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/geo_cache.h"
#include "geometry/mesh.h"
#include "model/network.h"
#include "model/plane.h"

inline bool isCarriageway(const SurfVtx& corner) { return corner.material == kMaterialPaved && corner.normal.y >= 0.5f; }

// Leaves nothing else of a junction's mesh.
void keepCarriageway(MeshData& junction);

class PavedSurface {
public:
    // The carriageways that come into the place. Where several lie on one another, the node's own counts first.
    PavedSurface(const Network& map, const GeoCache& built, uint32_t node, const Extent& place);

    // Lays a line on them that roughly has their height. Its ends stay, and what lies beside them keeps its place between its
    // neighbours.
    void carry(std::vector<glm::vec3>& line) const;

private:
    struct Facet {
        std::array<glm::vec3, 3> corners;
        Extent box;
    };

    void add(const std::array<glm::vec3, 3>& corners, std::vector<Facet>& facets) const;
    void addJunction(const MeshData& mesh, std::vector<Facet>& facets) const;
    void addRoad(const Road& road, const RoadGeo& geo);
    bool heightAt(const std::vector<Facet>& facets, const glm::vec3& p, float& height) const;

    Extent place_;
    std::vector<Facet> own_, others_;
};
