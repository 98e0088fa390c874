// Looks for OpenDRIVE files that crash, hang or exhaust the reader or the import, or that become a map which cannot be saved and
// opened.
//
//   cmake -S . -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++-16 -DKORVANTIS_FUZZ=ON -DKORVANTIS_TESTS=OFF
//   cmake --build build/fuzz --target opendrive_fuzzer && mkdir -p build/fuzz/xodr
//   scripts/run --export samples/interchange.json build/fuzz/xodr/interchange.xodr
//   build/fuzz/opendrive_fuzzer -detect_leaks=0 -max_len=400000 -timeout=10 -max_total_time=600 build/fuzz/xodr

#include <unistd.h>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <pugixml.hpp>
#include <random>
#include <sstream>
#include <vector>

#include "document/map_file.h"
#include "formats/opendrive/odr_import.h"
#include "formats/opendrive/odr_map.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

void collect(const pugi::xml_node& node, std::vector<pugi::xml_node>& all) {
    for (const pugi::xml_node& child : node.children()) {
        all.push_back(child);
        collect(child, all);
    }
}

// One element or value becomes an odd one or another one of the same file, or goes missing.
void mutate(const std::vector<pugi::xml_node>& all, std::minstd_rand& random) {
    static const char* const kOdd[] = {"",     "0",   "-1",  "1e300", "-1e300", "1e-300", "nan",  "inf",     "1e9",
                                       "1e5",  "0.5", "3",   "100",   "LHT",    "end",    "road", "driving", "junction",
                                       "-0.1", "2",   "1e7", "start", "mph",    "solid",  "206",  "yes",     "normalized"};
    pugi::xml_node node = all[random() % all.size()];
    const pugi::xml_node other = all[random() % all.size()];
    const auto anyValue = [&](const pugi::xml_node& of) {
        std::vector<pugi::xml_attribute> values(of.attributes_begin(), of.attributes_end());
        return values.empty() ? pugi::xml_attribute() : values[random() % values.size()];
    };
    switch (random() % 6) {
        case 0:
            node.parent().remove_child(node);
            break;
        case 1:
            if (node.parent()) node.parent().insert_copy_after(node, node);
            break;
        case 2:
            node.remove_attribute(anyValue(node));
            break;
        case 3:
            if (pugi::xml_attribute value = anyValue(node)) value.set_value(anyValue(other).value());
            break;
        default:
            if (pugi::xml_attribute value = anyValue(node)) value.set_value(kOdd[random() % std::size(kOdd)]);
    }
}

void askForPlaces(const OdrMap& map) {
    for (const auto& [id, road] : map.roads)
        for (const double s : {-1.0, 0.0, road.length / 3, road.length, 1e300}) {
            road.point(s, 3, 1);
            if (const OdrLaneSection* section = road.section(s)) road.border(*section, -3, s);
        }
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    std::minstd_rand random(seed + 1);
    pugi::xml_document document;
    if (!document.load_buffer(data, size) || random() % 10 == 0) return LLVMFuzzerMutate(data, size, maxSize);
    for (int i = random() % 4; i >= 0; --i) {
        std::vector<pugi::xml_node> all;
        collect(document, all);
        if (!all.empty()) mutate(all, random);
    }
    std::ostringstream out;
    document.save(out, "", pugi::format_raw);
    const std::string text = out.str();
    if (text.size() > maxSize) return LLVMFuzzerMutate(data, size, maxSize);
    std::memcpy(data, text.data(), text.size());
    return text.size();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    OdrMap read;
    std::string error;
    if (!parseOpenDrive({reinterpret_cast<const char*>(data), size}, read, error)) return 0;
    askForPlaces(read);

    static const std::string path =
        (std::filesystem::temp_directory_path() / ("korvantis_fuzz_" + std::to_string(getpid()))).string();
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data), std::streamsize(size));
    Network map, again;
    if (!importOpenDrive(map, path)) return 0;
    if (networkFromString(again, networkToString(map, -1, true), &error)) return 0;
    std::cerr << "an imported map does not open: " << error << "\n";
    std::abort();
}
