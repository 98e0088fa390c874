// Handing the picture to the renderer: what is shown of the map, and how.

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>

#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/scenario_light.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/tool_preview.h"
#include "services/app_context.h"
#include "ui/theme.h"

namespace {

// The project view lies over the whole picture.
void clearToPaper(Renderer& renderer, int width, int height) {
    const ImVec4& paper = ui::blueprint().paper;
    glViewport(0, 0, width, height);
    glClearColor(paper.x, paper.y, paper.z, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    renderer.stats = {.reused = true};
}

Highlight highlightOf(Editor& editor) {
    Highlight highlight;
    const Sel& sel = editor.sel;
    if (sel.kind == SelKind::Road || sel.kind == SelKind::CurvePoint) highlight.road = sel.id;
    if (sel.kind == SelKind::Node) highlight.node = sel.id;
    if (sel.kind == SelKind::Prop) highlight.prop = sel.id;
    if (sel.kind == SelKind::Pier)
        if (const Pier* pier = editor.network.pier(sel.id)) highlight.road = pier->road;

    if (editor.mode != EditorMode::Edit) return highlight;
    const Hit& hover = editor.hover;
    const bool drawsRoads = editor.tool == Tool::Roads && editor.roadTool->mode == RoadsMode::Roads;
    if (hover.kind == SelKind::Road) highlight.hoverRoad = hover.id;
    if (hover.kind == SelKind::Node && !drawsRoads) highlight.hoverNode = hover.id;
    if (hover.kind == SelKind::Prop) highlight.hoverProp = hover.id;
    return highlight;
}

}  // namespace

void Editor::render(int width, int height) {
    if (mode == EditorMode::Project) return clearToPaper(renderer, width, height);
    RenderSettings settings = viewSettings;
    const Drive* drive = work->driving->drive.get();
    settings.grid = viewSettings.grid && mode == EditorMode::Edit && !drive;
    settings.showProps = propsShown(*this);
    settings.gridSpacing = roadTool->gridSize;
    settings.time = glfwGetTime();
    settings.linework = linework;
    settings.blueprintDark = app && app->settings.blueprintDark;
    settings.semantic = semanticLook;
    settings.view2D = view2D;
    settings.levelCeiling = levelCeiling;
    applyScenarioLight(*this, settings);
    renderer.render(camera, width, height, network, geoCache, settings, highlightOf(*this),
                    drive                  ? &drive->scene.boxes
                    : work->preview->shown ? &work->preview->mesh
                                           : nullptr);
}
