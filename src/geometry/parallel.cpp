#include "geometry/parallel.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "model/stop.h"

namespace {

// Items that a thread must have to do before starting it pays off.
constexpr size_t kWorthAThread = 64;
// Items that a thread takes at a time.
constexpr size_t kBatch = 4;

}  // namespace

void inParallel(const Network::IndexScope& index, int threads, size_t count, const std::function<void(size_t)>& work) {
    const size_t wanted = threads > 0 ? threads : std::max(1u, std::thread::hardware_concurrency());
    const size_t helpers = std::min(wanted, count / kWorthAThread);

    std::atomic<size_t> next = 0;
    const auto takeBatches = [&, stop = stopFlag()] {
        for (size_t first = next.fetch_add(kBatch); first < count; first = next.fetch_add(kBatch)) {
            if (stop && *stop) return;
            for (size_t i = first; i < std::min(first + kBatch, count); ++i) work(i);
        }
    };
    std::vector<std::jthread> pool;
    for (size_t i = 1; i < helpers; ++i) {
        pool.emplace_back([&] {
            const Network::IndexScope shared(index);
            takeBatches();
        });
    }
    takeBatches();
}

void inParallel(size_t count, const std::function<void(size_t)>& work) {
    const size_t threads = std::min<size_t>(std::max(1u, std::thread::hardware_concurrency()), count);
    std::atomic<size_t> next = 0;
    const auto takeTurns = [&] {
        for (size_t i = next++; i < count; i = next++) work(i);
    };
    std::vector<std::jthread> pool;
    for (size_t i = 1; i < threads; ++i) pool.emplace_back(takeTurns);
    takeTurns();
}
