#pragma once
// The window and its main loop. With `main`, this is the only part of `app` that sees the whole program.

#include <string>

// Opens the window, with a document or without one, and returns the program's exit code when it closes.
int runWindow(const std::string& root, const std::string& document);
