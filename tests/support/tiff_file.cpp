/*
 * Keeps a TIFF as a map from tag to field until bytes() writes it out: the header, the blocks, the
 * values too long for the directory, then the directory itself. The constructor and tiles() go
 * through set(), so a later set() of the same tag replaces what they stored. bytes() works on a
 * copy of the fields and leaves the object as it was.
 */
#include "support/tiff_file.h"

TiffFile::TiffFile(int width, int height, int bits, int samples) {
    set(256, {double(width)}).set(257, {double(height)}).set(258, {double(bits)}, kShort).set(277, {double(samples)}, kShort);
}

TiffFile& TiffFile::set(int tag, std::vector<double> values, Type type) {
    fields[tag] = {type, std::move(values), {}};
    return *this;
}

TiffFile& TiffFile::setText(int tag, const std::string& text) {
    fields[tag] = {kText, {}, text + '\0'};
    return *this;
}

TiffFile& TiffFile::tiles(int width, int height) { return set(322, {double(width)}).set(323, {double(height)}); }

std::string TiffFile::valuesOf(const Field& field) const {
    if (field.type == kText) return field.text;
    return field.type == kShort  ? samples<uint16_t>(field.values)
           : field.type == kLong ? samples<uint32_t>(field.values)
                                 : samples<double>(field.values);
}

std::vector<uint8_t> TiffFile::bytes() const {
    std::string data;  // after the header
    constexpr uint32_t kHeader = 8;
    std::map<int, Field> all = fields;
    Field offsets, counts;
    for (const std::string& block : blocks) {
        offsets.values.push_back(kHeader + data.size());
        counts.values.push_back(block.size());
        data += block;
    }
    const bool tiled = fields.count(322);
    // emplace passes over a tag that is already there, so places and lengths that a test has set
    // win over these.
    all.emplace(tiled ? 324 : 273, offsets);
    all.emplace(tiled ? 325 : 279, counts);

    std::string directory;
    append(directory, uint16_t(all.size()));
    // The map yields ascending tags, the order TIFF asks for.
    for (const auto& [tag, field] : all) {
        std::string values = valuesOf(field);
        append(directory, uint16_t(tag));
        append(directory, uint16_t(field.type));
        append(directory, uint32_t(field.type == kText ? field.text.size() : field.values.size()));
        // An entry has four bytes for its values: two shorts stay in it, three take six bytes and
        // go to the data.
        if (values.size() > 4) {
            append(directory, uint32_t(kHeader + data.size()));
            data += values;
        } else {
            values.resize(4);
            directory += values;
        }
    }
    std::string header = bigEndian ? "MM" : "II";
    append(header, uint16_t(42));
    append(header, uint32_t(kHeader + data.size()));
    const std::string file = header + data + directory;
    return {file.begin(), file.end()};
}
