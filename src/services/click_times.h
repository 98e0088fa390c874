#pragma once
// When clicks were made that the program has yet to take. GLFW only tells that they were, and after a picture that took long two
// slow ones would seem to come at once.

#include <deque>

// On the desktop's clock, in seconds. Nothing where the desktop doesn't tell.
struct WaitingInput {
    std::deque<double> presses;  // of mouse buttons, without the wheel
    double newest = 0;           // of all that the mouse did
};

WaitingInput waitingInput();
