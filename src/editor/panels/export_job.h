#pragma once
// An export that runs beside the drawing, on copies of the map and its geometry.

#include <future>
#include <string>
#include <utility>

struct ExportJob {
    std::future<std::pair<bool, std::string>> result;  // success and what to tell the user
    std::string name;                                  // of the file
    double started = 0;                                // s of ImGui's clock
};
