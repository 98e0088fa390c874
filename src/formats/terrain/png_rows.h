#pragma once
// A PNG picture row by row. As a whole, one of a megabyte can take gigabytes.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct png_struct_def;
struct png_info_def;

class PngRows {
public:
    // `heights` asks for one channel of 16 bits, else there are one to four of 8. The bytes must outlive this.
    PngRows(const std::vector<uint8_t>& file, bool heights);
    ~PngRows();
    PngRows(const PngRows&) = delete;
    PngRows& operator=(const PngRows&) = delete;

    // False for other formats, and for colours instead of heights.
    bool usable() const { return channels_ > 0; }
    int width() const { return width_; }
    int height() const { return height_; }
    int channels() const { return channels_; }
    bool read(void* row);                                // the next one; false when the file is damaged there
    const std::string& fault() const { return fault_; }  // of a PNG picture

private:
    bool open(bool heights);
    bool readInterlaced(void* row);
    static void take(png_struct_def* png, uint8_t* to, size_t count);
    static void fail(png_struct_def* png, const char* reason);

    const std::vector<uint8_t>& file_;
    size_t at_ = 0;
    png_struct_def* png_ = nullptr;
    png_info_def* info_ = nullptr;
    int width_ = 0, height_ = 0, channels_ = 0, passes_ = 1;
    std::vector<uint8_t> whole_;  // an interlaced picture
    size_t next_ = 0;             // the row of it that is read next
    std::string fault_;
};
