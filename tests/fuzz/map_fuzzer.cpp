// Looks for texts that crash, hang or exhaust the reader of maps and road pieces, or that it reads into a map which does
// not survive its own save.
//
//   cmake -S . -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++-16 -DKORVANTIS_FUZZ=ON -DKORVANTIS_TESTS=OFF
//   cmake --build build/fuzz --target map_fuzzer && mkdir -p build/fuzz/found
//   cp tests/document/everything.json build/fuzz/found
//   build/fuzz/map_fuzzer -max_len=20000 -timeout=5 -max_total_time=600 build/fuzz/found

#include <cstdlib>
#include <cstring>
#include <iostream>
#include <nlohmann/json.hpp>
#include <random>

#include "document/map_file.h"
#include "document/road_clipboard.h"
#include "services/shown_text.h"

using nlohmann::json;

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

std::string reopened(const std::string& text) {
    Network map;
    std::string error;
    if (networkFromString(map, text, &error)) return networkToString(map, -1, true);
    std::cerr << "a saved map does not open: " << error << "\n" << text << "\n";
    std::abort();
}

void mustSurviveItsSave(const Network& map) {
    const std::string first = reopened(networkToString(map, -1, true));  // may still repair
    if (first == reopened(first)) return;
    std::cerr << "the second save differs from the first:\n" << first << "\n" << reopened(first) << "\n";
    std::abort();
}

void collect(json& value, std::vector<json*>& all) {
    all.push_back(&value);
    if (value.is_structured())
        for (json& child : value) collect(child, all);
}

// One value of the document becomes an odd one, another one of the same document, or goes missing.
void mutate(json& document, std::minstd_rand& random) {
    static const json kOdd = {nullptr,       true,        -1,    0,   1,    2,  3,      4294967294u,
                              4294967296,    -2147483649, 1e-40, 1e7, 1e39, "", "stop", json::array(),
                              json::object()};
    std::vector<json*> all;
    collect(document, all);
    json& value = *all[random() % all.size()];
    const json other = *all[random() % all.size()];
    switch (random() % 5) {
        case 0:
            value = other;
            break;
        case 1:
            value = kOdd[random() % kOdd.size()];
            break;
        case 2:
            if (value.is_number()) value = value.get<double>() * (int(random() % 2000) - 1000) / 100;
            break;
        case 3:
            if (value.is_structured() && !value.empty()) value.erase(std::next(value.begin(), random() % value.size()));
            break;
        case 4:
            if (value.is_array()) value.push_back(value.empty() ? other : value[random() % value.size()]);
            break;
    }
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    std::minstd_rand random(seed + 1);
    json document = json::parse(data, data + size, nullptr, false);
    if (document.is_discarded() || random() % 10 == 0) return LLVMFuzzerMutate(data, size, maxSize);
    for (int i = random() % 4; i >= 0; --i) mutate(document, random);
    const std::string text = document.dump(-1, ' ', false, json::error_handler_t::replace);
    if (text.size() > maxSize) return LLVMFuzzerMutate(data, size, maxSize);
    std::memcpy(data, text.data(), text.size());
    return text.size();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    Network map;
    std::string error;
    const bool read = networkFromString(map, text, &error);
    if (error.size() > kLongestMessage) {
        std::cerr << "a message that fills the window: " << error << "\n";
        std::abort();
    }
    if (!read) return 0;
    mustSurviveItsSave(map);

    constexpr uint32_t kLittleRoom = 4000000000;  // a map out of ids is refused
    Network piece;
    if (map.nextId > kLittleRoom || !pieceFromClipboard("korvantis-roads 1\n" + text, piece)) return 0;
    insertPiece(map, piece, {10, 0, 10});
    mustSurviveItsSave(map);
    return 0;
}
