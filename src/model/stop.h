#pragma once
// Long work that may lose its reader: a window is closed while a check, a preview or a copy of a map is still being worked out.

#include <atomic>

// While it lives, long work that this thread does or shares out ends early once `stop` is set. What was made is then incomplete,
// and must be thrown away. These look at it: `inParallel`, and so all that builds geometry or shapes the ground; `HeightFit`, and
// so `setHeights` and `layOnLand`; reading maps and rasters; and drawing plans of maps.
class StopScope {
public:
    explicit StopScope(const std::atomic<bool>& stop);
    ~StopScope();
    StopScope(const StopScope&) = delete;
    StopScope& operator=(const StopScope&) = delete;

private:
    const std::atomic<bool>* const outer_;
};

const std::atomic<bool>* stopFlag();  // of this thread, to hand on to helpers; null when nobody can stop it
inline bool stopWanted() { return stopFlag() && *stopFlag(); }
