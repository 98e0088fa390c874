#pragma once
// The time of day, and any time as text.

#include <string>

double nowSeconds();  // since 1970

// Of the place where the computer stands, as `strftime` writes it.
std::string localTime(const char* format, double seconds = nowSeconds());
std::string clockTime(double seconds);  // as 14:05:09
