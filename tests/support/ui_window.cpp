/*
 * Draws ImGui frames into a GlWindow through the OpenGL backend. The constructor sets up the
 * context and the backend before it calls setLook(), which needs both, and frame() then runs one
 * complete frame per call.
 */
#include "support/ui_window.h"

#include <epoxy/gl.h>
//
#include <backends/imgui_impl_opengl3.h>
#include <gtest/gtest.h>
#include <imgui.h>

#include "services/app_context.h"
#include "services/input.h"
#include "ui/fonts.h"
#include "ui/theme.h"

UiWindow::UiWindow(int w, int h) : GlWindow(w, h) {
    ImGui::CreateContext();
    ImGui::GetIO().IniFilename = nullptr;
    ImGui::GetIO().DisplaySize = ImVec2(float(width), float(height));
    ImGui_ImplOpenGL3_Init("#version 410");
    input::start();
    setLook(true, 1);
}

UiWindow::~UiWindow() {
    // The backend goes first, since it keeps its state in the ImGui context.
    ImGui_ImplOpenGL3_Shutdown();
    ImGui::DestroyContext();
}

void UiWindow::setLook(bool dark, float scale) {
    applyTheme(dark, dark);
    scaleStyle(scale);
    EXPECT_TRUE(buildFonts(findProjectRoot(), scale));
    ImGui_ImplOpenGL3_DestroyFontsTexture();
    ImGui_ImplOpenGL3_CreateFontsTexture();
}

void UiWindow::frame(const std::function<void()>& draw) {
    ImGui_ImplOpenGL3_NewFrame();
    // Has to come before ImGui::NewFrame(), which locks the font atlas until the frame is over.
    if (fontsStale()) setLook(ui::darkTheme(), ui::dpi());
    ImGui::GetIO().DeltaTime = 1 / 60.f;
    ImGui::NewFrame();
    draw();
    ImGui::Render();
    glViewport(0, 0, width, height);
    glClearColor(ui::kBg.x, ui::kBg.y, ui::kBg.z, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    ImGui_ImplOpenGL3_RenderDrawData(ImGui::GetDrawData());
}
