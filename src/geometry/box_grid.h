#pragma once
// The boxes of many things, in a grid over the plan: a ray asks for those it may enter without a look at all the others.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <unordered_map>
#include <vector>

class BoxGrid {
public:
    void set(uint32_t id, const glm::vec3& low, const glm::vec3& high);
    void erase(uint32_t id);

    // Every id whose box touches the given one in plan, and some more, ascending.
    std::vector<uint32_t> touching(const glm::vec3& low, const glm::vec3& high) const;

    // Every id whose box the ray comes within a metre of, and some more, ascending. `dir` is of unit length.
    std::vector<uint32_t> along(const glm::vec3& origin, const glm::vec3& dir) const;

private:
    struct Cells {
        glm::ivec2 from{0}, to{-1};

        bool operator==(const Cells&) const = default;
    };

    std::unordered_map<uint64_t, std::vector<uint32_t>> cells_;
    std::unordered_map<uint32_t, Cells> places_;
    glm::vec3 low_{1e30f}, high_{-1e30f};  // around all that was ever set
};
