#include "services/process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>

#include "services/background.h"

extern char** environ;

namespace {

constexpr size_t kMostOutput = 32 << 20;  // bytes; a program that goes round in circles would fill the memory

std::vector<char*> argumentPointers(const std::vector<std::string>& arguments) {
    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// The three standard streams of a child. They are sockets, because a write to a reader that went away can be told not to raise
// SIGPIPE there.
struct Streams {
    int ours[3] = {-1, -1, -1}, theirs[3] = {-1, -1, -1};

    bool open() {
        for (int i = 0; i < 3; ++i) {
            int pair[2];
            if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0) return false;
            ours[i] = pair[0];
            theirs[i] = pair[1];
        }
        return true;
    }
    static void shut(int& file) {
        if (file >= 0) ::close(file);
        file = -1;
    }
    void closeTheirs() {
        for (int& file : theirs) shut(file);
    }
    ~Streams() {
        closeTheirs();
        for (int& file : ours) shut(file);
    }
};

int spawnWith(const Streams& streams, const std::vector<std::string>& arguments, pid_t& child) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int i = 0; i < 3; ++i) posix_spawn_file_actions_adddup2(&actions, streams.theirs[i], i);
    const int problem =
        posix_spawnp(&child, arguments[0].c_str(), &actions, nullptr, argumentPointers(arguments).data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    return problem;
}

// Feeds and drains a child at the same time, so that neither side waits for the other. False when it says too much.
bool exchange(Streams& streams, const std::string& input, const std::stop_token& stop, ProcessResult& result) {
    const int patience = stop.stop_possible() ? 50 : -1;  // ms
    size_t sent = 0;
    if (input.empty()) Streams::shut(streams.ours[0]);
    std::string* sinks[3] = {nullptr, &result.output, &result.errors};
    while (!stop.stop_requested() && (streams.ours[1] >= 0 || streams.ours[2] >= 0)) {
        pollfd waits[3] = {{streams.ours[0], POLLOUT, 0}, {streams.ours[1], POLLIN, 0}, {streams.ours[2], POLLIN, 0}};
        if (poll(waits, 3, patience) < 0 && errno != EINTR) return true;
        if (waits[0].revents) {
            const ssize_t n = send(streams.ours[0], input.data() + sent, input.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
            if (n > 0) sent += n;
            if ((n < 0 && errno != EAGAIN && errno != EINTR) || sent == input.size()) Streams::shut(streams.ours[0]);
        }
        for (int i = 1; i < 3; ++i) {
            if (!waits[i].revents) continue;
            char buffer[65536];
            const ssize_t n = read(streams.ours[i], buffer, sizeof buffer);
            if (n > 0) sinks[i]->append(buffer, n);
            if (n == 0 || (n < 0 && errno != EINTR)) Streams::shut(streams.ours[i]);
        }
        if (result.output.size() + result.errors.size() > kMostOutput) return false;
    }
    return true;
}

// It may close its streams long before. Until `waitFor` its number is no other program's.
void waitForEnd(pid_t child) {
    siginfo_t about;
    while (waitid(P_PID, id_t(child), &about, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
    }
}

int waitFor(pid_t child) {
    int status = 0;
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR) return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

}  // namespace

ProcessResult runProcess(const std::vector<std::string>& arguments, const std::string& input, const std::stop_token& stop) {
    ProcessResult result;
    Streams streams;
    pid_t child = 0;
    const int problem = streams.open() ? spawnWith(streams, arguments, child) : errno;
    if (problem) {
        result.errors = arguments[0] + ": " + std::strerror(problem);
        return result;
    }
    streams.closeTheirs();
    {
        const auto end = [child] { kill(child, SIGKILL); };
        const std::stop_callback early(stop, end);
        if (!exchange(streams, input, stop, result)) end();
        waitForEnd(child);
    }
    result.code = waitFor(child);
    return result;
}

bool launchProcess(const std::vector<std::string>& arguments) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int i = 0; i < 3; ++i) posix_spawn_file_actions_addopen(&actions, i, "/dev/null", O_RDWR, 0);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);

    pid_t child = 0;
    const int problem =
        posix_spawnp(&child, arguments[0].c_str(), &actions, &attributes, argumentPointers(arguments).data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (problem) return false;
    startThread([child] { waitFor(child); });  // leaves no zombie
    return true;
}

bool programInstalled(const std::string& name) {
    const char* path = std::getenv("PATH");
    std::istringstream folders(path ? path : "");
    for (std::string folder; std::getline(folders, folder, ':');)
        if (access((folder + "/" + name).c_str(), X_OK) == 0) return true;
    return false;
}
