#pragma once
// Signs and decals: a click places one. Props: a drag moves them.

#include "model/vocabulary.h"

class Editor;

struct PlacingTools {
    int signKind = 0;
    float signValue = 50;
    bool signFlip = false;
    DecalKind decalKind = DecalKind::ArrowStraight;
    float decalRotation = 0;  // degrees
    float decalSize = 5;      // m
};

void signToolInput(Editor& editor);
void decalToolInput(Editor& editor);
void propToolInput(Editor& editor);
void uiPropPanel(Editor& editor);
void uiSignPalette(Editor& editor);
