#pragma once
// A ZIP archive of a few files, stored without compression.

#include <cstdint>
#include <string>
#include <vector>

class ZipWriter {
public:
    void add(const std::string& name, const std::string& data);      // "/" in the name separates folders
    bool addFile(const std::string& name, const std::string& path);  // adds nothing when the file can't be read

    // Puts the archive in the place of an old one, which a failure leaves as it was.
    bool write(const std::string& path, std::string* err = nullptr) const;

private:
    struct Entry {
        std::string name, data;
        uint32_t crc = 0;
    };

    std::vector<Entry> entries_;
};
