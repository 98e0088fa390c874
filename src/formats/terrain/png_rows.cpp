#include "formats/terrain/png_rows.h"

#include <png.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>

// The library leaves a call that fails by a jump to the `setjmp` before it. Nothing with a destructor may live in between.

PngRows::PngRows(const std::vector<uint8_t>& file, bool heights) : file_(file) {
    const auto ignore = [](png_structp, const char*) {};
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, fail, ignore);
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
    if (!info_ || !open(heights)) channels_ = 0;
}

PngRows::~PngRows() { png_destroy_read_struct(&png_, &info_, nullptr); }

bool PngRows::open(bool heights) {
    constexpr png_uint_32 kLongestSide = 1 << 24;
    constexpr size_t kSignature = 8;  // bytes
    if (file_.size() < kSignature || png_sig_cmp(file_.data(), 0, kSignature) != 0) return false;
    if (setjmp(png_jmpbuf(png_))) return false;
    png_set_user_limits(png_, kLongestSide, kLongestSide);
    png_set_crc_action(png_, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);  // a picture with a wrong sum can still be seen
    png_set_read_fn(png_, this, take);
    png_read_info(png_, info_);
    passes_ = png_set_interlace_handling(png_);
    if (heights) {
        if (png_get_color_type(png_, info_) & PNG_COLOR_MASK_COLOR) return false;
        if (png_get_bit_depth(png_, info_) < 8) png_set_expand_gray_1_2_4_to_8(png_);
        png_set_strip_alpha(png_);
        png_set_expand_16(png_);
        png_set_swap(png_);
    } else {
        png_set_expand(png_);
        png_set_strip_16(png_);
    }
    png_read_update_info(png_, info_);
    width_ = int(png_get_image_width(png_, info_));
    height_ = int(png_get_image_height(png_, info_));
    channels_ = png_get_channels(png_, info_);
    return true;
}

bool PngRows::read(void* row) {
    if (passes_ > 1) return readInterlaced(row);
    if (setjmp(png_jmpbuf(png_))) return false;
    png_read_row(png_, static_cast<png_bytep>(row), nullptr);
    return true;
}

// Each pass fills in more of every row, so the first row is whole only with the last one.
bool PngRows::readInterlaced(void* row) {
    const size_t stride = png_get_rowbytes(png_, info_);
    if (whole_.empty()) {
        whole_.resize(stride * height_);
        if (setjmp(png_jmpbuf(png_))) return false;
        for (int pass = 0; pass < passes_; ++pass)
            for (int y = 0; y < height_; ++y) png_read_row(png_, &whole_[y * stride], nullptr);
    }
    std::memcpy(row, &whole_[next_++ * stride], stride);
    return true;
}

void PngRows::take(png_structp png, png_bytep to, size_t count) {
    PngRows& rows = *static_cast<PngRows*>(png_get_io_ptr(png));
    if (count > rows.file_.size() - rows.at_) png_error(png, "it ends early");
    std::memcpy(to, rows.file_.data() + rows.at_, count);
    rows.at_ += count;
}

void PngRows::fail(png_structp png, const char* reason) {
    static_cast<PngRows*>(png_get_error_ptr(png))->fault_ = reason;
    png_longjmp(png, 1);
}
