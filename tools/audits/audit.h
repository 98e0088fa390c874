#pragma once
// What the audits share: their arguments, a map with its geometry and the assets it names, and work for several threads.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <variant>
#include <vector>

#include "document/map_file.h"
#include "geometry/geo_cache.h"
#include "model/catalog.h"

inline void findAssets(const char* program) { initCatalog((std::filesystem::path(program).parent_path() / "assets").string()); }

// Complains on standard error.
inline bool openMap(const std::string& path, Network& map, GeoCache& geo) {
    std::string error;
    if (!loadNetwork(map, path, &error)) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), error.c_str());
        return false;
    }
    geo.gpu = false;
    geo.update(map);
    return true;
}

// "--name", and a value behind it unless it is a bool.
struct Flag {
    std::string name;
    std::variant<bool*, int*, unsigned*, std::string*> value;
};

// Sets what the flags stand for and returns all other arguments: the maps.
inline std::vector<std::string> readArguments(int argc, char** argv, const std::vector<Flag>& flags) {
    std::vector<std::string> maps;
    for (int i = 1; i < argc; ++i) {
        const auto flag = std::ranges::find(flags, argv[i], &Flag::name);
        if (flag == flags.end())
            maps.emplace_back(argv[i]);
        else if (bool* const* on = std::get_if<bool*>(&flag->value))
            **on = true;
        else if (++i == argc)
            break;
        else if (std::string* const* text = std::get_if<std::string*>(&flag->value))
            **text = argv[i];
        else if (int* const* number = std::get_if<int*>(&flag->value))
            **number = std::atoi(argv[i]);
        else
            *std::get<unsigned*>(flag->value) = static_cast<unsigned>(std::atoi(argv[i]));
    }
    return maps;
}

inline constexpr unsigned kThreads = 2;

// Calls what `worker()` makes, once for each thread, with the numbers below `count`, each of them once.
template <class Worker>
void shareOut(size_t count, const Worker& worker) {
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> threads;
    for (unsigned t = 0; t < kThreads; ++t)
        threads.emplace_back([&] {
            const auto work = worker();
            for (size_t i = next++; i < count; i = next++) work(i);
        });
}
