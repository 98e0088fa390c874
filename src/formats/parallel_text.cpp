#include "formats/parallel_text.h"

#include <algorithm>
#include <vector>

#include "geometry/parallel.h"
#include "services/files.h"

void writeInParallel(FileWriter& file, size_t count, const std::function<void(std::string& text, size_t item)>& append) {
    constexpr size_t kBlock = 1 << 13, kBlocks = 64;  // items that make one text, and texts held at a time
    std::vector<std::string> texts;
    for (size_t first = 0; first < count; first += kBlock * kBlocks) {
        texts.resize(std::min(kBlocks, (count - first + kBlock - 1) / kBlock));
        inParallel(texts.size(), [&](size_t block) {
            texts[block].clear();
            const size_t start = first + block * kBlock;
            for (size_t i = start; i < std::min(start + kBlock, count); ++i) append(texts[block], i);
        });
        for (const std::string& text : texts) file.write(text);
    }
}
