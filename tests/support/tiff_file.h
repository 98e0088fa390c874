#pragma once
// Small TIFF files, field by field, right or wrong.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct TiffFile {
    enum Type { kText = 2, kShort = 3, kLong = 4, kDouble = 12 };
    struct Field {
        Type type = kLong;
        std::vector<double> values;
        std::string text;
    };

    TiffFile(int width, int height, int bits, int samples = 1);

    TiffFile& set(int tag, std::vector<double> values, Type type = kLong);
    TiffFile& setText(int tag, const std::string& text);
    TiffFile& tiles(int width, int height);
    std::vector<uint8_t> bytes() const;

    // One number after another, as the file stores them.
    template <class T>
    std::string samples(const std::vector<double>& values) const {
        std::string out;
        for (const double value : values) append(out, T(value));
        return out;
    }

    bool bigEndian = false;
    std::vector<std::string> blocks;  // packed strips or tiles
    std::map<int, Field> fields;      // the places and lengths of the blocks follow from these, unless they are set

private:
    template <class T>
    void append(std::string& out, T value) const {
        std::string number(reinterpret_cast<const char*>(&value), sizeof(T));
        out += bigEndian ? std::string(number.rbegin(), number.rend()) : number;
    }
    std::string valuesOf(const Field& field) const;
};
