#pragma once

#include <functional>
#include <string>

class FileWriter;

// Writes the text of many like items in their order. It is made on all cores: `append` is called for each item, by any thread.
void writeInParallel(FileWriter& file, size_t count, const std::function<void(std::string& text, size_t item)>& append);
