#include "editor/layout.h"

#include "ui/theme.h"

float editorToolbarHeight() { return 46 * ui::dpi(); }
float editorStatusHeight() { return 28 * ui::dpi(); }
float editorSideWidth() { return 360 * ui::dpi(); }
float editorRailWidth() { return 52 * ui::dpi(); }
