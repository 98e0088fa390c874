#include "services/crash_handler.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <exception>

#include "services/diag.h"

namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
constexpr int kMaxFrames = 100;
constexpr off_t kLogTail = 16 << 10;  // bytes

// Plain arrays: a crashed program can trust neither its heap nor its destructors.
char gReportFile[4096];
char gHeader[4096];
int gLogFile = -1;
std::atomic_flag gReporting;

void put(int file, const char* text, size_t length) {
    while (length > 0) {
        const ssize_t n = write(file, text, length);
        if (n <= 0) return;
        text += n;
        length -= n;
    }
}

void put(int file, const char* text) { put(file, text, strlen(text)); }

void putLogTail(int file) {
    char buffer[4096];
    off_t at = std::max<off_t>(0, lseek(gLogFile, 0, SEEK_END) - kLogTail);
    for (ssize_t n; (n = pread(gLogFile, buffer, sizeof buffer, at)) > 0; at += n) put(file, buffer, n);
}

void writeReport(int signal) {
    void* frames[kMaxFrames];
    const int count = backtrace(frames, kMaxFrames);
    const int file = open(gReportFile, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (file < 0) return;
    const char* name = sigabbrev_np(signal);
    put(file, gHeader);
    put(file, "\nsignal: SIG");
    put(file, name ? name : "?");
    put(file, "\n\nbacktrace:\n");
    backtrace_symbols_fd(frames, count, file);
    put(file, "\nlog:\n");
    putLogTail(file);
    close(file);
    put(STDERR_FILENO, "Korvantis crashed. What happened is written in ");
    put(STDERR_FILENO, gReportFile);
    put(STDERR_FILENO, "\n");
}

void onCrash(int signal) {
    if (gReporting.test_and_set())
        for (;;) pause();  // another thread's report is being written; it ends the process
    writeReport(signal);
    ::signal(signal, SIG_DFL);
    raise(signal);
}

[[noreturn]] void onTerminate() {
    try {
        if (const std::exception_ptr thrown = std::current_exception()) std::rethrow_exception(thrown);
    } catch (const std::exception& error) {
        diag::log("unhandled exception: %s", error.what());
    } catch (...) {
        diag::log("unhandled exception");
    }
    std::abort();
}

}  // namespace

void setCrashHeader(const std::string& text) { gHeader[text.copy(gHeader, sizeof gHeader - 1)] = 0; }

void installCrashHandler(const std::string& reportFile, int logFile) {
    gReportFile[reportFile.copy(gReportFile, sizeof gReportFile - 1)] = 0;
    gLogFile = logFile;
    void* frame;
    backtrace(&frame, 1);  // the first call loads a library, which a handler may not do

    // A stack overflow leaves no room on the thread's own stack.
    static char stack[64 << 10];
    const stack_t alternate = {stack, 0, sizeof stack};
    sigaltstack(&alternate, nullptr);

    struct sigaction action = {};
    action.sa_handler = onCrash;
    action.sa_flags = SA_ONSTACK;
    sigfillset(&action.sa_mask);  // a fault inside the handler ends the process
    for (const int signal : kSignals) sigaction(signal, &action, nullptr);
    std::set_terminate(onTerminate);
}
