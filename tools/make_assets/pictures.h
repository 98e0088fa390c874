#pragma once
// The pictures that we ship: road paint, ground, and the art of the start screen.

#include <string>

#include "render/image.h"

// The road-marking atlas. The geometry knows where in it each line and symbol lies.
Image drawStreetPaint(const std::string& fontPath);

// Ground that repeats without a seam.
Image drawAsphalt();   // over 7 m
Image drawConcrete();  // over 3.5 m
Image drawSoil();      // over 9 m; only its grain is seen, the land brings its own colour

Image drawHomeArt(int width, int height);
