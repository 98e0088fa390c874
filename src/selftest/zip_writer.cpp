#include "selftest/zip_writer.h"

#include <zlib.h>

#include <ctime>

#include "services/files.h"

namespace {

constexpr uint64_t kMostBytes = 0xffffffff;  // what the format's 32-bit sizes and offsets hold
constexpr size_t kMostMembers = 0xffff, kLongestName = 0xffff;
constexpr uint32_t kVersion = 20;  // 2.0, the least that opens such an archive
constexpr uint32_t kUtf8Name = 0x800;

void put(std::string& out, uint32_t number, int bytes) {
    for (int i = 0; i < bytes; ++i) out += char(number >> 8 * i & 0xff);
}

// What both headers of a member hold.
struct Stamp {
    uint32_t time = 0, date = 0;

    static Stamp now() {
        const std::time_t seconds = std::time(nullptr);
        std::tm local{};
        localtime_r(&seconds, &local);
        return {uint32_t(local.tm_hour * 2048 + local.tm_min * 32 + local.tm_sec / 2),
                uint32_t((local.tm_year - 80) * 512 + (local.tm_mon + 1) * 32 + local.tm_mday)};
    }
};

void putFacts(std::string& out, const Stamp& stamp, uint32_t crc, uint32_t size, uint32_t nameLength) {
    put(out, kVersion, 2);
    put(out, kUtf8Name, 2);
    put(out, 0, 2);  // stored
    put(out, stamp.time, 2);
    put(out, stamp.date, 2);
    put(out, crc, 4);
    put(out, size, 4);
    put(out, size, 4);
    put(out, nameLength, 2);
    put(out, 0, 2);  // no extra field
}

}  // namespace

void ZipWriter::add(const std::string& name, const std::string& data) {
    const auto* bytes = reinterpret_cast<const Bytef*>(data.data());
    entries_.push_back({name, data, uint32_t(crc32_z(0, bytes, data.size()))});
}

bool ZipWriter::addFile(const std::string& name, const std::string& path) {
    std::string data;
    if (!readFile(path, data)) return false;
    add(name, data);
    return true;
}

bool ZipWriter::write(const std::string& path, std::string* err) const {
    uint64_t total = 0;
    for (const Entry& entry : entries_) {
        if (entry.name.size() > kLongestName) return fail(err, "a name in the archive is too long");
        total += entry.data.size() + 2 * entry.name.size() + 100;
    }
    if (entries_.size() > kMostMembers || total > kMostBytes) return fail(err, "this is too much for one archive");

    const Stamp stamp = Stamp::now();
    std::string archive, directory;
    for (const Entry& entry : entries_) {
        const uint32_t offset = uint32_t(archive.size()), size = uint32_t(entry.data.size()), name = uint32_t(entry.name.size());
        archive += "PK\3\4";
        putFacts(archive, stamp, entry.crc, size, name);
        archive += entry.name + entry.data;

        directory += "PK\1\2";
        put(directory, kVersion, 2);  // made by
        putFacts(directory, stamp, entry.crc, size, name);
        directory.append(10, '\0');  // no comment, first disk, no attributes
        put(directory, offset, 4);
        directory += entry.name;
    }
    const uint32_t start = uint32_t(archive.size()), members = uint32_t(entries_.size());
    archive += directory;
    archive += "PK\5\6";
    put(archive, 0, 4);  // one disk
    put(archive, members, 2);
    put(archive, members, 2);
    put(archive, uint32_t(directory.size()), 4);
    put(archive, start, 4);
    put(archive, 0, 2);  // no comment

    std::string reason;
    if (replaceFile(path, archive, &reason)) return true;
    return fail(err, reason.starts_with("cannot write ") ? reason : "cannot write " + path + ": " + reason);
}
