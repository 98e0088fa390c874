#pragma once
// The maps around the open one in its project: their ground, and where their roads reach the edge.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <utility>
#include <vector>

#include "geometry/gpu_mesh.h"
#include "project/project.h"

class Editor;
struct Renderer;

struct Ghost {  // a road's end on the edge of a neighbouring map
    glm::vec3 pos{0};
    glm::vec2 dir{0};
    std::string worldFile, worldName;
    BindingPoint point;  // in the neighbour's coordinates
};

struct Neighbours {
    explicit Neighbours(Renderer& renderer) : renderer(renderer) {}
    ~Neighbours();

    std::vector<NeighborWorld> list;
    std::vector<GpuMesh> meshes;  // their ground, lent to the renderer
    std::vector<std::pair<std::string, std::vector<glm::vec3>>> roads;
    std::vector<Ghost> ghosts;
    int hoveredGhost = -1;
    std::vector<BindingPoint> roadEnds;  // of the open map, on its edge...
    int roadEndsRevision = -1;           // ...in this state of it
    Renderer& renderer;
};

// The context: the ground and roads of the maps around the open one, as they are drawn.
void buildContext(Editor& editor);    // reads and shows them
void releaseContext(Editor& editor);  // takes them out of the picture

int ghostAt(const Editor& editor, const glm::vec2& px, float radius);
void bindNode(Editor& editor, uint32_t node, int ghost);
