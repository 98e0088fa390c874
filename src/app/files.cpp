#include "app/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

constexpr int kMostLinks = 40;  // in a row, then it is a circle

// The file that a path leads to through links, whether or not it is there yet.
fs::path behindLinks(fs::path path) {
    std::error_code code;
    for (int i = 0; i < kMostLinks && fs::is_symlink(path, code); ++i) path = path.parent_path() / fs::read_symlink(path, code);
    return path;
}

bool writeAll(int file, const std::string& text) {
    for (size_t done = 0; done < text.size();) {
        const ssize_t written = write(file, text.data() + done, text.size() - done);
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        done += size_t(written);
    }
    return true;
}

bool fail(std::string* error, const std::string& sentence) {
    if (error) *error = sentence;
    return false;
}

bool cannotOpen(const std::string& path, std::string* error) { return fail(error, "cannot open " + path + " for writing"); }

bool cannotWrite(const std::string& path, int reason, std::string* error) {
    return fail(error, "cannot write " + path + ": " + std::strerror(reason));
}

// Devices and pipes have no old contents to lose, and must not be replaced by a file.
bool writeInPlace(const std::string& path, const std::string& text, std::string* error) {
    const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC);
    if (file < 0) return cannotOpen(path, error);
    const bool written = writeAll(file, text);
    const int reason = errno;
    const bool closed = close(file) == 0;
    return (written && closed) || cannotWrite(path, written ? errno : reason, error);
}

// No two saves share a name, not even of the same file at the same moment. It is short, as the target's may be as long as
// names can be.
std::string freeNameBeside(const std::string& target) {
    const std::string start = (fs::path(target).parent_path() / ".korvantis-").string();
    static std::atomic<int> saves = 0;
    std::string name;
    do name = start + std::to_string(getpid()) + "-" + std::to_string(++saves) + ".tmp";
    while (access(name.c_str(), F_OK) == 0);
    return name;
}

// A file that gets its name only once it is complete. Until then it vanishes with a process that is killed, where the file
// system can do that; elsewhere it has its name from the start.
struct NewFile {
    std::string name;
    int file = -1;
    bool nameless = true;

    explicit NewFile(const std::string& name) : name(name) {
        const std::string folder = fs::path(name).parent_path().string();
        file = open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
        if (file >= 0) return;
        nameless = false;
        file = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    }

    bool giveName() const {
        const std::string self = "/proc/self/fd/" + std::to_string(file);
        return !nameless || linkat(AT_FDCWD, self.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
    }
};

}  // namespace

bool readFile(const std::string& path, std::string& text) {
    std::error_code code;
    std::ifstream in(path, std::ios::binary);
    if (!in || fs::is_directory(path, code)) return false;
    std::ostringstream all;
    all << in.rdbuf();
    text = all.str();
    return !in.bad();
}

bool replaceFile(const std::string& path, const std::string& text, std::string* error, bool durable) {
    struct stat old;
    const bool replaces = stat(path.c_str(), &old) == 0;
    if (replaces && !S_ISREG(old.st_mode)) return writeInPlace(path, text, error);
    if (replaces && access(path.c_str(), W_OK) != 0) return cannotOpen(path, error);
    const std::string target = behindLinks(path).string();

    const std::string beside = freeNameBeside(target);
    const NewFile fresh(beside);
    if (fresh.file < 0) return cannotOpen(path, error);
    if (replaces) {  // as far as this user may
        [[maybe_unused]] const int owner = fchown(fresh.file, old.st_uid, old.st_gid);
        fchmod(fresh.file, old.st_mode & 07777);
    }

    // On the disk before the name changes: a power cut must not leave the new name on an empty file.
    const bool done = writeAll(fresh.file, text) && (!durable || fsync(fresh.file) == 0) && fresh.giveName() &&
                      rename(beside.c_str(), target.c_str()) == 0;
    const int reason = errno;
    close(fresh.file);
    if (done) return true;
    unlink(beside.c_str());
    return cannotWrite(path, reason, error);
}

std::string uniqueName(const std::string& folder, const std::string& base, const std::string& extension) {
    std::string name = base;
    std::error_code code;
    for (int n = 2; fs::exists(fs::symlink_status(fs::path(folder) / (name + extension), code)); ++n)
        name = base + " " + std::to_string(n);
    return name;
}

std::string lowerExtension(const std::string& path) {
    std::string extension = fs::path(path).extension().string();
    std::transform(extension.begin(), extension.end(), extension.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; });
    return extension;
}
