#pragma once
// Numbers as text, whatever the locale, and fast enough for millions of vertices.

#include <charconv>
#include <cmath>
#include <string>

// As many digits behind the point as told.
inline void appendFixed(std::string& text, double value, int decimals) {
    char digits[352];  // the largest double has 309 before the point
    text.append(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals).ptr);
}

// The shortest form with at most so many significant digits.
inline void appendGeneral(std::string& text, double value, int significant) {
    char digits[64];
    text.append(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, significant).ptr);
}

// The shortest form with `significant` digits, or with more of them where a large number would lose its last `decimals`.
inline void appendScaled(std::string& text, double value, int significant, int decimals) {
    for (double whole = std::pow(10, significant - decimals); std::abs(value) >= whole && significant < 17; whole *= 10)
        ++significant;
    appendGeneral(text, value, significant);
}

inline std::string fixedNumber(double value, int decimals) {
    std::string text;
    appendFixed(text, value, decimals);
    return text;
}
