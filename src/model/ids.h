#pragma once
// Lists of ids: ascending, and each id once.

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <vector>

using Ids = std::vector<uint32_t>;

inline void append(Ids& ids, const Ids& more) { ids.insert(ids.end(), more.begin(), more.end()); }

// Puts a list in order to which ids were appended.
inline void tidy(Ids& ids) {
    std::sort(ids.begin(), ids.end());
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
}

// The ids of a map's nodes, roads or other elements.
template <class Element>
Ids idsOf(const std::vector<Element>& list) {
    Ids ids;
    ids.reserve(list.size());
    for (const Element& element : list) ids.push_back(element.id);
    if (!std::is_sorted(ids.begin(), ids.end())) std::sort(ids.begin(), ids.end());
    return ids;
}

// What is in `before` and no longer in `now`.
inline Ids missing(const Ids& before, const Ids& now) {
    Ids gone;
    std::set_difference(before.begin(), before.end(), now.begin(), now.end(), std::back_inserter(gone));
    return gone;
}
