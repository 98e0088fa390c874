#pragma once
// Streets to be checked, and what the checks find.

#include <algorithm>
#include <string>

#include "support/maps.h"
#include "validate/validator.h"

inline uint32_t street(Network& map, const glm::vec3& from, const glm::vec3& to) {
    const uint32_t a = map.addNode(from), b = map.addNode(to);
    return map.addRoad(a, b, lanesProfile({-1, 1}));
}

// The first of its kind, or null.
inline const Diagnostic* find(const ValidationReport& report, const std::string& code) {
    const auto found = std::ranges::find(report.findings, code, &Diagnostic::code);
    return found == report.findings.end() ? nullptr : &*found;
}
