#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

// The ids that a hash table is filed under. Its own order may differ from run to run, which no exported file may.
template <class Entries>
std::vector<uint32_t> sortedIds(const Entries& entries) {
    std::vector<uint32_t> ids;
    for (const auto& [id, entry] : entries) ids.push_back(id);
    std::ranges::sort(ids);
    return ids;
}
