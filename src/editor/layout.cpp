#include "editor/layout.h"

namespace {

constexpr float kToolbar = 46, kStatus = 28, kSide = 360, kRail = 52;
float toolbarHeight = kToolbar, statusHeight = kStatus, sideWidth = kSide, railWidth = kRail;

}  // namespace

void setEditorLayoutScale(float scale) {
    toolbarHeight = kToolbar * scale;
    statusHeight = kStatus * scale;
    sideWidth = kSide * scale;
    railWidth = kRail * scale;
}

void scaleEditorLayout(float factor) {
    toolbarHeight *= factor;
    statusHeight *= factor;
    sideWidth *= factor;
    railWidth *= factor;
}

float editorToolbarHeight() { return toolbarHeight; }
float editorStatusHeight() { return statusHeight; }
float editorSideWidth() { return sideWidth; }
float editorRailWidth() { return railWidth; }
