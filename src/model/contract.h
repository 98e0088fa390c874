#pragma once
// What a function asks of its caller. Checked where faults are looked for, in the `sanitize` build; free for users.

#ifdef KORVANTIS_CONTRACTS

#include <cstdio>
#include <cstdlib>

[[noreturn]] inline void contractBroken(const char* condition, const char* file, int line) {
    std::fprintf(stderr, "%s:%d: the caller has to see to it that %s\n", file, line, condition);
    std::abort();
}

#define EXPECTS(condition) ((condition) ? void() : contractBroken(#condition, __FILE__, __LINE__))

#else

#define EXPECTS(condition) void(sizeof(bool(condition)))  // never evaluated

#endif
