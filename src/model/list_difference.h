#pragma once
// What an edit changed in the lists of a map.

#include <algorithm>
#include <vector>

// Calls `visit(element)` for each element that only one of the lists has, and for both versions of one that changed.
template <class Element, class Visit>
void eachDifference(const std::vector<Element>& before, const std::vector<Element>& after, const Visit& visit) {
    // Lists are in the order of their ids, as far as edits go; whatever breaks it just differs.
    auto old = before.begin();
    for (const Element& element : after) {
        while (old != before.end() && old->id < element.id) visit(*old++);
        const bool known = old != before.end() && old->id == element.id;
        if (known && *old == element) {
            ++old;
            continue;
        }
        if (known) visit(*old++);
        visit(element);
    }
    std::for_each(old, before.end(), visit);
}
