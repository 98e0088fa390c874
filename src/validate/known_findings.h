#pragma once
// What an earlier validation found, for those who validate again after each of many small edits: it holds for every road and
// junction that was not rebuilt meanwhile. One belongs to one map and its geometry.

#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "validate/checks.h"

class KnownFindings {
public:
    enum Group { Roads, Traffic, Joins, kGroups };

    // Adds what `check` finds at an element, or found when its stamp was the same.
    template <class Check>
    void add(Group group, uint32_t id, uint64_t stamp, Findings& findings, const Check& check) {
        const auto [entry, isNew] = entries_[group].try_emplace(id);
        auto& [known, found] = entry->second;
        if (isNew || known != stamp) {
            known = stamp;
            found.clear();
            check(found);
        }
        findings.insert(findings.end(), found.begin(), found.end());
    }

    // Of the geometry that the checks at a node look at.
    static uint64_t stampOf(const Network& map, const GeoCache& geo, const Node& node);

    // Of the crossings of each pair of roads.
    std::unordered_map<uint32_t, int> crossingVersions;  // of the roads when they were looked for
    std::map<std::pair<uint32_t, uint32_t>, Findings> crossings;

private:
    std::unordered_map<uint32_t, std::pair<uint64_t, Findings>> entries_[kGroups];
};
