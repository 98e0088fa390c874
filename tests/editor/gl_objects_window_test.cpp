// Whatever a session draws, nothing of it stays in the graphics card's memory when the window closes.

#include <epoxy/gl.h>
#include <gtest/gtest.h>

#include "editor/editor.h"
#include "model/catalog.h"
#include "services/app_context.h"
#include "support/gl_window.h"

namespace {

constexpr GLuint kNames = 5000;  // drivers hand out small numbers

struct ObjectKind {
    const char* name;
    GLboolean (*exists)(GLuint);
};

void drawEverything(Renderer& renderer, const std::string& root) {
    Editor editor(renderer);
    editor.init(root);
    editor.newScene(true);
    editor.geoCache.update(editor.network);
    for (int look = 0; look < 3; ++look) {
        editor.linework = look == 1;
        editor.semanticLook = look == 2;
        editor.render(320, 200);
    }
    OverlayMesh guide{{{0, 1, 0}, {9, 1, 0}, {0, 1, 9}}, {glm::vec4(1), glm::vec4(1), glm::vec4(1)}, {0, 1, 2}};
    const std::vector<Instance> cars = {{catalogIndex("sedan"), glm::mat4(1)}};
    renderer.overlay = &guide;
    renderer.extraInstances = &cars;
    editor.render(400, 240);
    renderer.overlay = nullptr;
    renderer.extraInstances = nullptr;
    int budget = 1;
    EXPECT_TRUE(renderer.thumbnail(catalogIndex("tree_oak"), budget));

    UnderlayGpu image, points;
    const unsigned char pixel[4] = {255, 255, 255, 255};
    renderer.uploadUnderlayImage(image, pixel, 1, 1, guide.positions, {{0, 0}, {1, 0}, {0, 1}}, guide.indices);
    renderer.uploadUnderlayPoints(points, guide.positions, std::vector<uint8_t>(9, 200));
    std::vector<UnderlayGpu> underlays = {image, points};
    renderer.underlays = &underlays;
    editor.render(320, 200);
    renderer.underlays = nullptr;
    for (UnderlayGpu& underlay : underlays) renderer.destroyUnderlay(underlay);
}

}  // namespace

TEST(GlObjects, AreAllFreedWhileTheContextLives) {
    const ObjectKind kinds[] = {{"buffer", [](GLuint name) { return glIsBuffer(name); }},
                                {"texture", [](GLuint name) { return glIsTexture(name); }},
                                {"vertex array", [](GLuint name) { return glIsVertexArray(name); }},
                                {"framebuffer", [](GLuint name) { return glIsFramebuffer(name); }},
                                {"renderbuffer", [](GLuint name) { return glIsRenderbuffer(name); }},
                                {"program", [](GLuint name) { return glIsProgram(name); }}};
    GlWindow window(320, 200);
    const std::string root = findProjectRoot();
    initCatalog(root + "/assets");
    Renderer renderer;
    ASSERT_TRUE(renderer.init(root, nullptr));
    drawEverything(renderer, root);
    renderer.shutdown();
    EXPECT_EQ(GLenum(GL_NO_ERROR), glGetError());
    for (const ObjectKind& kind : kinds) {
        int left = 0;
        for (GLuint name = 1; name < kNames; ++name) left += kind.exists(name);
        EXPECT_EQ(0, left) << kind.name;
    }
}
