#pragma once

#include <chrono>
#include <thread>

// For what another thread does soon.
template <class Condition>
bool waitUntil(Condition condition) {
    for (int tries = 0; tries < 1000; ++tries) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}
