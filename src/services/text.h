#pragma once
// Texts from outside, made fit to be shown.

#include <cstddef>
#include <string>

inline constexpr size_t kLongestMessage = 300;  // bytes

// One line of at most `mostBytes` of UTF-8, cut between letters. Messages of libraries may quote a whole file.
std::string shortLine(std::string text, size_t mostBytes = kLongestMessage);

// Of a name that becomes a file's, or part of it. File systems allow 255 bytes, and exports join two names, a number and an
// ending.
inline constexpr size_t kLongestFileName = 127;  // bytes
std::string shortFileName(const std::string& name);

// Why a document could not be parsed. Where colleagues changed the same lines, git leaves both versions in the file.
std::string parseProblem(const std::string& document, const std::string& failure);
