#pragma once
// What the desktop knows of the window's mouse and keyboard, and GLFW doesn't tell.

#include <bitset>
#include <deque>
#include <optional>

// When the mouse clicks were made that still wait in the queue. Without it two slow clicks during a long frame would count as a
// double click. On the desktop's clock, in seconds. Nothing where the desktop doesn't tell.
struct WaitingInput {
    std::deque<double> presses;  // of mouse buttons, without the wheel
    double newest = 0;           // of all that the mouse did
};

WaitingInput waitingInput();

// The keys that are down, by scancode, whichever window sees them go up. Nothing where the desktop doesn't tell, and while news
// of them may still wait.
std::optional<std::bitset<256>> keysDown();

// Whether the program that the clipboard's text comes from hands it over. GLFW would wait for ever for one that hangs.
bool clipboardAnswers();
