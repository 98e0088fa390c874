#pragma once
// Moving the view with mouse and keys.

#include <glm/vec2.hpp>

class Editor;

struct CameraDrag {
    int camDrag = -1;  // the button that moves the camera: 0 left, 1 right, 2 middle
    bool camDragMoved = false;
    glm::vec2 camPressPos{0};
    float camPivotY = 0;
    bool camPivotValid = false;
    float savedYaw = 0, savedPitch = 0.6f;  // of the 3-D view while the 2-D view is on
};

void cameraInput(Editor& editor, float dt);
void frameSelection(Editor& editor);
void set2D(Editor& editor, bool on);
float topLevel(const Editor& editor);
void placeCameraFromEnvironment(Editor& editor);  // `KORVANTIS_CAM`, for pictures
