#pragma once
// What the project view and its panel do with the maps of the open project.

#include "editor/editor.h"

const Minimap& minimap(Editor& editor, int i);
void releaseMinimaps(Editor& editor);

void createFromProposal(Editor& editor);
void blendMapEdges(Editor& editor, int i);  // its ground goes on with that of its neighbours
void worldPlaced(Editor& editor, int i);    // after a map was moved or turned
void removeWorld(Editor& editor, int i);    // its file stays
void saveProject(Editor& editor);           // says so when it fails
void askForWorldFile(Editor& editor);       // opens "Add map to project"
