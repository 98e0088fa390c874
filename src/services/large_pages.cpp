#include "services/large_pages.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

void useLargePages(char** argv) {
    // The C library reads this before `main`, and offers no call for it. The padding has each thread ask for 64 MB at a time,
    // from no more places than there are cores: what one thread leaves free in its own serves no other.
    constexpr const char *kName = "GLIBC_TUNABLES", *kPages = "glibc.malloc.hugetlb=1:glibc.malloc.top_pad=67108864";
    const std::string wanted =
        kPages + std::string(":glibc.malloc.arena_max=") + std::to_string(std::thread::hardware_concurrency() + 1);
    if (const char* value = std::getenv(kName)) {  // this is the second start, or somebody chose for themselves
        if (value == wanted) unsetenv(kName);      // not meant for the programs that this one starts
        return;
    }
    std::error_code failed;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", failed);
    if (failed || setenv(kName, wanted.c_str(), 1) != 0) return;
    execv(program.c_str(), argv);
    unsetenv(kName);
}
