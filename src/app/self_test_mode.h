#pragma once

#include <string>

// `--self-test [--auto] [--out FILE]`. Returns the program's exit code.
int selfTestMode(int argc, char** argv, const std::string& root);
