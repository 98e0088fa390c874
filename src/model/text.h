#pragma once
// Sentences with numbers in them.

#include <string>

// As printf writes it, however long it gets.
std::string formatted(const char* format, ...) __attribute__((format(printf, 1, 2)));
