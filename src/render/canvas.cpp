#include "render/canvas.h"

#include <stb/stb_truetype.h>

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "services/files.h"

namespace {

constexpr float kTurn = 6.2831853f;
constexpr float kSeenGap = 0.25f;  // px

uint8_t blend(uint8_t under, float over, float alpha) {
    return uint8_t(std::clamp(under + (over * 255 - under) * alpha + 0.5f, 0.f, 255.f));
}

}  // namespace

Ink ink(int hex, float alpha) { return {glm::vec3(hex >> 16 & 255, hex >> 8 & 255, hex & 255) / 255.f, alpha}; }

Outline circleOutline(const glm::vec2& centre, float radius, float from, float to) {
    const int steps = std::clamp(int(std::abs(to - from) * 12), 8, 96);
    Outline out;
    const bool whole = std::abs(to - from) > kTurn - 1e-3f;
    for (int i = 0; i < steps + !whole; ++i) {
        const float angle = from + (to - from) * i / steps;
        out.push_back(centre + radius * glm::vec2(std::cos(angle), std::sin(angle)));
    }
    return out;
}

void Canvas::view(const glm::vec2& origin, float scale) {
    origin_ = origin;
    scale_ = scale;
}

void Canvas::clear(const Ink& colour) {
    for (size_t i = 0; i + 3 < image_.rgba.size(); i += 4) {
        for (int k = 0; k < 3; ++k) image_.rgba[i + k] = uint8_t(colour.colour[k] * 255 + 0.5f);
        image_.rgba[i + 3] = uint8_t(colour.alpha * 255 + 0.5f);
    }
}

void Canvas::fill(const std::vector<Outline>& shapes, const Ink& colour) {
    glm::vec2 low(1e9f), high(-1e9f);
    for (const Outline& shape : shapes)
        for (const glm::vec2& p : shape) {
            const glm::vec2 pixel = origin_ + p * scale_;
            low = glm::min(low, pixel);
            high = glm::max(high, pixel);
        }
    left_ = int(std::clamp(std::floor(low.x), 0.f, float(image_.width)));
    top_ = int(std::clamp(std::floor(low.y), 0.f, float(image_.height)));
    right_ = int(std::clamp(std::ceil(high.x) + 1, 0.f, float(image_.width)));
    bottom_ = int(std::clamp(std::ceil(high.y) + 1, 0.f, float(image_.height)));
    if (left_ >= right_ || top_ >= bottom_) return;
    coverage_.assign(size_t(right_ - left_ + 2) * (bottom_ - top_), 0);
    for (const Outline& shape : shapes) cover(shape);
    paint(colour);
}

// Every edge adds what lies to its right, row by row: the part of the pixel it crosses, and all of the pixels behind.
void Canvas::cover(const Outline& shape) {
    const int stride = right_ - left_ + 2;
    for (size_t i = 0; i < shape.size(); ++i) {
        glm::vec2 a = origin_ + shape[i] * scale_, b = origin_ + shape[(i + 1) % shape.size()] * scale_;
        if (a.y == b.y) continue;
        const float turn = a.y < b.y ? 1.f : -1.f;
        if (a.y > b.y) std::swap(a, b);
        const float slope = (b.x - a.x) / (b.y - a.y);
        const int first = std::max(top_, int(std::floor(a.y))), last = std::min(bottom_ - 1, int(std::floor(b.y)));
        for (int y = first; y <= last; ++y) {
            const float y0 = std::max(a.y, float(y)), y1 = std::min(b.y, float(y + 1));
            if (y1 <= y0) continue;
            float x0 = a.x + (y0 - a.y) * slope - left_, x1 = a.x + (y1 - a.y) * slope - left_;
            if (x0 > x1) std::swap(x0, x1);
            const float most = float(right_ - left_);
            x0 = std::clamp(x0, 0.f, most);
            x1 = std::clamp(x1, 0.f, most);
            float* row = &coverage_[size_t(y - top_) * stride];
            const float height = turn * (y1 - y0);
            const int from = int(x0), to = std::min(int(x1), stride - 2);
            if (from >= to) {
                const float inside = from + 1 - (x0 + x1) / 2;
                row[from] += height * inside;
                row[from + 1] += height * (1 - inside);
                continue;
            }
            // The edge crosses several pixels of the row: each gets its share of the height.
            float before = 0;
            for (int x = from; x <= to; ++x) {
                const float l = std::max(x0, float(x)), r = std::min(x1, float(x + 1));
                const float share = height * (r - l) / (x1 - x0);
                const float covered = share * (x + 1 - (l + r) / 2) + before;
                row[x] += covered;
                before = share - share * (x + 1 - (l + r) / 2);
            }
            row[to + 1] += before;
        }
    }
}

void Canvas::paint(const Ink& colour) {
    const int stride = right_ - left_ + 2;
    for (int y = top_; y < bottom_; ++y) {
        float sum = 0;
        const float* row = &coverage_[size_t(y - top_) * stride];
        for (int x = left_; x < right_; ++x) {
            sum += row[x - left_];
            const float alpha = std::min(std::abs(sum), 1.f) * colour.alpha;
            if (alpha < 0.002f) continue;
            uint8_t* pixel = image_.pixel(x, y);
            const float under = pixel[3] / 255.f, total = alpha + under * (1 - alpha);
            for (int k = 0; k < 3; ++k) pixel[k] = blend(pixel[k], colour.colour[k], alpha / total);
            pixel[3] = uint8_t(total * 255 + 0.5f);
        }
    }
}

void Canvas::line(const Outline& points, float width, const Ink& colour, bool closed) {
    if (points.size() < 2) return;
    const float half = width / 2;
    const bool thin = width * scale_ < 3;  // joints of thin lines are not seen
    // Where a line hardly bends, a joint would only show as a dot: its edge lies twice on that of the line.
    const auto bends = [&](size_t i) {
        if (!closed && (i == 0 || i + 1 == points.size())) return true;
        const glm::vec2 in = points[i] - points[(i + points.size() - 1) % points.size()];
        const glm::vec2 out = points[(i + 1) % points.size()] - points[i];
        const float gap = half * scale_ * std::abs(cross(in, out));  // px, times both lengths
        return gap >= kSeenGap * glm::length(in) * glm::length(out) || glm::dot(in, out) < 0;
    };
    std::vector<Outline> pieces;
    const size_t count = closed ? points.size() : points.size() - 1;
    for (size_t i = 0; i < count; ++i) {
        const glm::vec2 a = points[i], b = points[(i + 1) % points.size()];
        const float length = glm::distance(a, b);
        if (length < 1e-6f) continue;
        const glm::vec2 across = glm::vec2(b.y - a.y, a.x - b.x) * (half / length);
        pieces.push_back({a + across, a - across, b - across, b + across});
    }
    if (!thin)
        for (size_t i = 0; i < points.size(); ++i) {
            if (!bends(i)) continue;
            Outline joint = circleOutline(points[i], half);
            std::reverse(joint.begin(), joint.end());  // turns like the pieces, so that they add up
            pieces.push_back(std::move(joint));
        }
    fill(pieces, colour);
}

void Canvas::disc(const glm::vec2& centre, float radius, const Ink& colour) { fill(circleOutline(centre, radius), colour); }

void Canvas::ring(const glm::vec2& centre, float radius, float width, const Ink& colour) {
    Outline hole = circleOutline(centre, radius - width / 2);
    std::reverse(hole.begin(), hole.end());
    fill({circleOutline(centre, radius + width / 2), hole}, colour);
}

struct Lettering::Font {
    std::string file;
    stbtt_fontinfo info{};
    float capital = 0;  // height in font units
    bool good = false;
};

Lettering::Lettering(const std::string& fontPath) : font_(std::make_unique<Font>()) {
    font_->good = readFile(fontPath, font_->file) &&
                  stbtt_InitFont(&font_->info, reinterpret_cast<const unsigned char*>(font_->file.data()), 0);
    int x0, y0, x1, y1;
    if (font_->good && stbtt_GetCodepointBox(&font_->info, 'H', &x0, &y0, &x1, &y1)) font_->capital = float(y1);
    font_->good = font_->capital > 0;
}

Lettering::~Lettering() = default;

float Lettering::width(const std::string& text, float height) const {
    if (!font_->good) return 0;
    int sum = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        int advance, bearing;
        stbtt_GetCodepointHMetrics(&font_->info, uint8_t(text[i]), &advance, &bearing);
        sum += advance;
        if (i + 1 < text.size()) sum += stbtt_GetCodepointKernAdvance(&font_->info, uint8_t(text[i]), uint8_t(text[i + 1]));
    }
    return sum * height / font_->capital;
}

std::vector<Outline> Lettering::outlines(const std::string& text, const glm::vec2& centre, float height) const {
    std::vector<Outline> out;
    if (!font_->good) return out;
    const float scale = height / font_->capital;
    glm::vec2 pen = centre + glm::vec2(-width(text, height) / 2, height / 2);
    const auto place = [&](float x, float y) { return pen + glm::vec2(x, -y) * scale; };
    for (size_t i = 0; i < text.size(); ++i) {
        stbtt_vertex* vertices = nullptr;
        const int count = stbtt_GetCodepointShape(&font_->info, uint8_t(text[i]), &vertices);
        for (int v = 0; v < count; ++v) {
            const stbtt_vertex& at = vertices[v];
            const glm::vec2 to = place(at.x, at.y);
            if (at.type == STBTT_vmove) {
                out.push_back({to});
            } else if (at.type == STBTT_vline) {
                out.back().push_back(to);
            } else {
                const glm::vec2 from = out.back().back(), control = place(at.cx, at.cy);
                for (int step = 1; step <= 6; ++step) {
                    const float t = step / 6.f;
                    out.back().push_back(glm::mix(glm::mix(from, control, t), glm::mix(control, to, t), t));
                }
            }
        }
        stbtt_FreeShape(&font_->info, vertices);
        int advance, bearing;
        stbtt_GetCodepointHMetrics(&font_->info, uint8_t(text[i]), &advance, &bearing);
        if (i + 1 < text.size()) advance += stbtt_GetCodepointKernAdvance(&font_->info, uint8_t(text[i]), uint8_t(text[i + 1]));
        pen.x += advance * scale;
    }
    return out;
}
