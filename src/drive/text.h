#pragma once
// Sentences with numbers in them.

#include <cstdio>
#include <string>

template <class... Values>
std::string formatted(const char* format, const Values&... values) {
    char text[400];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}
