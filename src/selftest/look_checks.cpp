// The test town, drawn in every look and photographed.

#include <epoxy/gl.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "render/drawings.h"
#include "render/image.h"
#include "selftest/self_test_run.h"
#include "selftest/test_town.h"

namespace {

constexpr int kWidth = 1280, kHeight = 800;
constexpr int kWarmUps = 2, kFrames = 20, kAutoFrames = 6;
constexpr double kLongestTiming = 3000;  // ms; software OpenGL draws few frames in it
constexpr double kSlowFrame = 60;        // ms
constexpr double kBlank = 2;             // contrast below which a picture shows nothing
constexpr float kTurn = 0.01f;           // a frame, or the renderer would show the last picture again

// Pictures of one size, whatever the window's is.
class Target {
public:
    Target() {
        glGenFramebuffers(1, &framebuffer_);
        glGenTextures(1, &colour_);
        glGenRenderbuffers(1, &depth_);
        glBindTexture(GL_TEXTURE_2D, colour_);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kWidth, kHeight, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glBindRenderbuffer(GL_RENDERBUFFER, depth_);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, kWidth, kHeight);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, colour_, 0);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depth_);
        complete = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    }
    ~Target() {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glDeleteFramebuffers(1, &framebuffer_);
        glDeleteTextures(1, &colour_);
        glDeleteRenderbuffers(1, &depth_);
    }
    Target(const Target&) = delete;
    Target& operator=(const Target&) = delete;

    void bind() const { glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_); }
    uint32_t name() const { return framebuffer_; }

    bool complete = false;

private:
    uint32_t framebuffer_ = 0, colour_ = 0, depth_ = 0;
};

void checkLook(SelfTest& test, const Target& target, const TownLook& look) {
    test.progress(std::string("Drawing the ") + look.name + " look");
    const RenderSettings settings = lookSettings(look);
    Camera camera = lookCamera(look);
    const auto draw = [&] {
        test.renderer.render(camera, kWidth, kHeight, test.town, test.townGeometry, settings, {}, nullptr);
        glFinish();
    };
    takeGlError();
    test.renderer.outputFramebuffer = target.name();
    for (int i = 0; i < kWarmUps; ++i) {
        camera.yaw += kTurn;
        draw();
    }

    const int planned = test.options.autoRun ? kAutoFrames : kFrames;
    const double start = clockMs();
    int drawn = 0;
    while (drawn < planned && (drawn == 0 || clockMs() - start < kLongestTiming)) {
        camera.yaw += kTurn;
        draw();
        noteStage(std::string("drawing ") + look.name + " frame " + std::to_string(drawn++));
    }
    const double ms = (clockMs() - start) / drawn;

    camera.yaw = lookCamera(look).yaw;
    draw();
    const unsigned error = takeGlError();
    target.bind();
    double contrast = 0;
    test.shots.push_back(test.grab(look.name, kWidth, kHeight, &contrast));
    test.renderer.outputFramebuffer = 0;

    char detail[200];
    std::snprintf(detail, sizeof detail, "%.1f ms per frame, picture contrast %.0f", ms, contrast);
    std::string text = detail;
    Result result = ms > kSlowFrame ? Result::Warn : Result::Pass;
    if (error) {
        std::snprintf(detail, sizeof detail, ", OpenGL error 0x%x", error);
        text += detail;
        result = Result::Fail;
    }
    if (contrast < kBlank) {
        text += ", the picture is blank";
        result = Result::Fail;
    }
    if (result == Result::Warn) text += " (slow)";
    test.add("Rendering", look.name, result, text, ms);
}

// How much the brightness of every fourth pixel in both directions varies.
double contrastOf(const Image& picture, glm::ivec2 from, glm::ivec2 to) {
    double sum = 0, squares = 0;
    int count = 0;
    for (int y = from.y; y < to.y; y += 4)
        for (int x = from.x; x < to.x; x += 4) {
            const uint8_t* p = picture.pixel(x, y);
            const double luma = 0.2126 * p[0] + 0.7152 * p[1] + 0.0722 * p[2];
            sum += luma;
            squares += luma * luma;
            ++count;
        }
    const double n = std::max(count, 1);
    return std::sqrt(std::max(0., squares / n - (sum / n) * (sum / n)));
}

std::string pictureName(const std::string& label) {
    std::string name = label;
    for (char& c : name)
        if (!((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'))) c = '-';
    return name + ".png";
}

}  // namespace

void SelfTest::buildTown() {
    progress("Building a test town");
    const double start = clockMs();
    buildTestTown(town);
    townGeometry.update(town);
    char detail[200];
    std::snprintf(detail, sizeof detail, "%zu roads, %zu junctions, %zu props", town.roads.size(), town.nodes.size(),
                  town.props.size());
    add("Rendering", "Build the test town", town.roads.empty() ? Result::Fail : Result::Pass, detail, clockMs() - start);
}

void SelfTest::checkLooks() {
    const Target target;
    add("Rendering", "Offscreen target", target.complete ? Result::Pass : Result::Fail,
        target.complete ? "1280x800 colour + depth" : "framebuffer incomplete");
    if (!target.complete) return;
    for (const TownLook& look : kLooks)
        if (!closed()) checkLook(*this, target, look);
}

void SelfTest::checkBlueprint() {
    const double start = clockMs();
    const bool written = savePng(renderBlueprintMap(town, 512), workDir + "/shots/preview.png");
    add("Files", "Blueprint preview", written ? Result::Pass : Result::Fail, written ? "512 px" : "could not write the PNG",
        clockMs() - start);
}

Shot SelfTest::grab(const std::string& label, int width, int height, double* contrast, glm::ivec2 from, glm::ivec2 to) {
    Image picture(width, height);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, picture.rgba.data());
    if (contrast) *contrast = contrastOf(picture, from, to == glm::ivec2(0) ? glm::ivec2(width, height) : to);

    Shot shot{label, pictureName(label), 0, width, height};
    glGenTextures(1, &shot.texture);
    glBindTexture(GL_TEXTURE_2D, shot.texture);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, picture.rgba.data());
    glGenerateMipmap(GL_TEXTURE_2D);  // or lines and texts would look broken in the small pictures that people judge
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);

    for (int y = 0; y < height / 2; ++y)  // files have their first row on top
        std::swap_ranges(picture.pixel(0, y), picture.pixel(0, y) + width * 4, picture.pixel(0, height - 1 - y));
    savePng(picture, workDir + "/shots/" + shot.file);
    return shot;
}
