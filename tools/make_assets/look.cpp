/*
 * Draws each given model in a square picture of its own and sets the pictures out row by row in
 * one sheet. portrait() measures the model, puts it on a ground and places the eye at 2.7 times
 * its diagonal, so small and large models fill their cells alike. sideBySide() copies the finished
 * pixels over.
 */
#include "look.h"

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>

#include "ray_picture.h"

namespace {

constexpr int kWidth = 2400;  // px

Image portrait(const Solid& model, int size) {
    glm::vec3 low(1e9f), high(-1e9f);
    for (const Facet& facet : model.facets)
        for (const glm::vec3& corner : facet.corners) {
            low = glm::min(low, corner);
            high = glm::max(high, corner);
        }
    Solid scene = model;
    const Paint ground = {"ground", {0.16f, 0.17f, 0.17f}};
    // Joins after low and high are measured; its sides of 198 would otherwise drive the eye far
    // off.
    face(scene, {{-99, 0, 99}, {99, 0, 99}, {99, 0, -99}, {-99, 0, -99}}, ground);
    Sitting sitting;
    sitting.target = (low + high) * 0.5f;
    sitting.fov = 22;
    sitting.eye = sitting.target + glm::normalize(glm::vec3(0.75f, 0.42f, 0.95f)) * glm::length(high - low) * 2.7f;
    sitting.toSun = glm::normalize(glm::vec3(0.9f, 1.25f, 0.35f));
    sitting.sun = {2.35f, 2.2f, 1.95f};
    sitting.ambient = {0.5f, 0.62f, 0.85f};
    sitting.sky = [](const glm::vec3&) { return glm::vec3(0.3f, 0.42f, 0.55f); };
    return shown(takePicture(scene, sitting, size, size), size, size);
}

}  // namespace

Image sideBySide(const std::vector<NamedModel>& models) {
    const int count = int(models.size()), columns = count > 12 ? 8 : 4, cell = kWidth / columns;
    // Rows round up: 13 models give 8 columns, cells of 300 px and 2 rows.
    Image sheet(kWidth, cell * ((count + columns - 1) / columns));
    for (int i = 0; i < count; ++i) {
        const Image picture = portrait(models[i].solid, cell);
        const int left = i % columns * cell, top = i / columns * cell;
        for (int y = 0; y < cell; ++y) std::copy_n(picture.pixel(0, y), cell * 4, sheet.pixel(left, top + y));
    }
    return sheet;
}
