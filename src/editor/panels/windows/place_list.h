#pragma once
// Windows whose rows lead to places on the map, and which leave room to see them.

#include <glm/vec3.hpp>

#include "model/plane.h"

class Editor;

struct PlaceList {
    Extent home, now;       // px: where the window first opened, and where it is
    bool goesHome = false;  // in the next frame
};

// As `ui::beginFloating`. It opens at its `wished` place, or in a narrow window above the map.
bool beginPlaceList(Editor& editor, PlaceList& list, const char* title, bool* open, const Extent& wished);

// Moves the view until the place is seen beside the list, which goes home when it leaves no room for that.
void showBeside(Editor& editor, PlaceList& list, const glm::vec3& place);
// The same beside the window that is being drawn, which stays.
void showBesideThis(Editor& editor, const glm::vec3& place);
