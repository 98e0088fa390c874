#pragma once
// A small complete town for checking that this machine draws, saves and exports maps: streets on a grid, signals, a hill with a
// tunnel, a pond and some buildings when there are any.

#include "model/network.h"
#include "render/camera.h"
#include "render/renderer.h"

void buildTestTown(Network& town);

// One of the pictures that the town is judged by.
struct TownLook {
    const char* name;
    bool linework, view2D, semantic;
};
inline constexpr TownLook kLooks[] = {{"Rendered 3D", false, false, false},
                                      {"Linework 3D", true, false, false},
                                      {"Rendered 2D", false, true, false},
                                      {"Linework 2D", true, true, false},
                                      {"Semantic 3D", false, false, true}};

RenderSettings lookSettings(const TownLook& look);
Camera lookCamera(const TownLook& look);
