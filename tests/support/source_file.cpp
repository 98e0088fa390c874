#include "support/source_file.h"

std::string sourceFile(const std::string& path) { return KORVANTIS_SOURCE_DIR "/" + path; }
