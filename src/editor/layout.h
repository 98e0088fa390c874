#pragma once
// The sizes of the editing screen's fixed areas, in pixels at the present interface scale.

float editorToolbarHeight();
float editorStatusHeight();
float editorSideWidth();  // the tool panel and the inspector
float editorRailWidth();
