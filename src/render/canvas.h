#pragma once
// Draws smooth shapes, lines and lettering into a picture, on the CPU. Coordinates are the caller's own, mapped by `view`.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>
#include <vector>

#include "render/image.h"

using Outline = std::vector<glm::vec2>;

struct Ink {
    glm::vec3 colour{0};  // 0..1, as on the screen
    float alpha = 1;
};
Ink ink(int hex, float alpha = 1);

class Canvas {
public:
    explicit Canvas(Image& image) : image_(image) {}

    // From now on `origin` is the pixel of (0, 0), and a unit is `scale` pixels long.
    void view(const glm::vec2& origin, float scale);

    void clear(const Ink& colour);
    void fill(const Outline& shape, const Ink& colour) { fill(std::vector<Outline>{shape}, colour); }
    void fill(const std::vector<Outline>& shapes, const Ink& colour);                       // turn holes the other way round
    void line(const Outline& points, float width, const Ink& colour, bool closed = false);  // with round joints and ends
    void disc(const glm::vec2& centre, float radius, const Ink& colour);
    void ring(const glm::vec2& centre, float radius, float width, const Ink& colour);  // the radius of its middle

private:
    void cover(const Outline& shape);
    void paint(const Ink& colour);

    Image& image_;
    glm::vec2 origin_{0};
    float scale_ = 1;
    // What the shapes of one call cover of each pixel, as differences along the row; only the touched rectangle is used.
    std::vector<float> coverage_;
    int left_ = 0, right_ = 0, top_ = 0, bottom_ = 0;
};

Outline circleOutline(const glm::vec2& centre, float radius, float from = 0, float to = 6.2831853f);  // angles in rad, y down

// Lettering as outlines, so that it can be filled like any shape.
class Lettering {
public:
    explicit Lettering(const std::string& fontPath);
    ~Lettering();

    float width(const std::string& text, float height) const;  // `height` is that of a capital
    // Centred on a point, holes included.
    std::vector<Outline> outlines(const std::string& text, const glm::vec2& centre, float height) const;

private:
    struct Font;
    std::unique_ptr<Font> font_;
};
