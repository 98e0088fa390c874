#pragma once
// How much time passes in a frame for what goes by time: the driven car, the view, the brushes.

#include <algorithm>

inline constexpr double kLongestStep = 0.1;  // s of movement in one frame, however long it took

class Pace {
public:
    // Of the seconds since the last frame. What is pressed during a long one comes in several short ones after it, which share
    // its time: else only the first of three quick clicks with a brush would leave a trace.
    double step(double seconds, bool inputWaited) {
        left_ = seconds + (inputWaited ? left_ : 0);
        const double step = std::min(left_, kLongestStep);
        left_ -= step;
        return step;
    }

private:
    double left_ = 0;
};
