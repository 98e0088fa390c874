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

// For people: a little less than nothing is "0.00", not "-0.00".
inline std::string fixedNumber(double value, int decimals) {
    std::string text;
    appendFixed(text, value, decimals);
    if (text[0] == '-' && text.find_first_not_of("-0.") == std::string::npos) text.erase(0, 1);
    return text;
}
