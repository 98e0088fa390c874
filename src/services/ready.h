#pragma once
// Asks for the result of a job on another thread without holding up the drawing.

#include <chrono>
#include <future>

// False, too, when there is no job.
template <class Result>
bool isReady(const std::future<Result>& job, std::chrono::milliseconds patience = {}) {
    return job.valid() && job.wait_for(patience) == std::future_status::ready;
}
