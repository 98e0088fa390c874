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

// For reports that leave the machine. What follows a path, such as why it could not be opened, is cut where nobody looks at the
// text before it is sent: the path itself may go on there.
enum class AfterPath { Kept, Cut };
std::string withoutFileNames(const std::string& text, AfterPath after);
