#pragma once

// What a 3-D scene takes along.
struct ExportOptions {
    bool terrain = true;
    bool water = true;
    bool markings = true;   // and decals
    bool furniture = true;  // lights, trees, signs and barriers beside the roads
    bool props = true;
    bool semantics = true;  // a file of its own beside the scene
};
