#include "formats/openscenario/osc_roads.h"

#include <algorithm>

namespace {

bool isForeign(const std::string& path) {
    constexpr uint64_t kHead = 64 << 10;  // bytes that hold the header, also after a long list of sources
    const FilePieces file(path);
    if (!file.open() || file.size() == 0) return false;
    std::string head(std::min(file.size(), kHead), '\0');
    return !file.read(0, head.data(), head.size()) || head.find("vendor=\"Korvantis\"") == head.npos;
}

}  // namespace

bool addRoads(OutputFiles& files, const std::string& path, const Network& map, const GeoCache& geo, const OdrOptions& options,
              OdrStats& stats, std::string* error) {
    if (isForeign(path))
        return fail(error, "the scenario's roads would replace " + path + ", which another program wrote: choose another name");
    FileWriter& file = files.add(path);
    for (const std::string& part : openDriveText(map, geo, stats, options)) file.write(part);
    return true;
}
