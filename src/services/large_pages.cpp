#include "services/large_pages.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string_view>

void useLargePages(char** argv) {
    // The C library reads this before `main`, and offers no call for it. The padding has each thread ask for 64 MB at a time.
    constexpr const char *kName = "GLIBC_TUNABLES", *kValue = "glibc.malloc.hugetlb=1:glibc.malloc.top_pad=67108864";
    if (const char* value = std::getenv(kName)) {                // this is the second start, or somebody chose for themselves
        if (value == std::string_view(kValue)) unsetenv(kName);  // not meant for the programs that this one starts
        return;
    }
    std::error_code failed;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", failed);
    if (failed || setenv(kName, kValue, 1) != 0) return;
    execv(program.c_str(), argv);
    unsetenv(kName);
}
