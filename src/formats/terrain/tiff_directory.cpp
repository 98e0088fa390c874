#include "formats/terrain/tiff_directory.h"

int Tiff::sizeOf(uint16_t type) {
    constexpr int kSizes[] = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
    return type < std::size(kSizes) ? kSizes[type] : 1;
}

double Tiff::num(const Entry& entry, uint32_t index) const {
    const uint64_t at = entry.at + uint64_t(index) * sizeOf(entry.type);
    switch (entry.type) {
        case 1:
        case 7:
            return read<uint8_t>(at);
        case 3:
            return read<uint16_t>(at);
        case 4:
            return read<uint32_t>(at);
        case 5: {
            const uint32_t divisor = read<uint32_t>(at + 4);
            return divisor ? double(read<uint32_t>(at)) / divisor : 0;
        }
        case 8:
            return read<int16_t>(at);
        case 9:
            return read<int32_t>(at);
        case 11:
            return read<float>(at);
        case 12:
            return read<double>(at);
        default:
            return 0;
    }
}

std::string readDirectory(Tiff& tiff) {
    constexpr int kClassic = 42, kBig = 43;
    constexpr uint64_t kHeader = 8;
    const std::string mark = {tiff.read<char>(0), tiff.read<char>(1)};
    tiff.order = mark == "MM" ? ByteOrder::Big : ByteOrder::Little;
    const int version = tiff.read<uint16_t>(2);
    if (tiff.file.size < kHeader || (mark != "II" && mark != "MM") || (version != kClassic && version != kBig))
        return "not a TIFF file";
    if (version == kBig) return "BigTIFF is not supported: save it as a classic GeoTIFF (gdal_translate -co BIGTIFF=NO)";
    const uint64_t directory = tiff.read<uint32_t>(4);
    if (directory + 2 > tiff.file.size) return "damaged TIFF (no image directory)";

    tiff.entries.resize(tiff.read<uint16_t>(directory));
    uint64_t at = directory + 2;
    for (Tiff::Entry& entry : tiff.entries) {
        entry = {tiff.read<uint16_t>(at), tiff.read<uint16_t>(at + 2), tiff.read<uint32_t>(at + 4), at + 8};
        if (uint64_t(entry.count) * Tiff::sizeOf(entry.type) > 4) entry.at = tiff.read<uint32_t>(at + 8);
        at += 12;
    }
    return "";
}
