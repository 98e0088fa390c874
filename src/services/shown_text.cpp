#include "services/shown_text.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <sstream>

namespace {

// As many whole letters as fit.
std::string beginning(const std::string& text, size_t mostBytes) {
    if (text.size() <= mostBytes) return text;
    while (mostBytes > 0 && (text[mostBytes] & 0xC0) == 0x80) --mostBytes;
    return text.substr(0, mostBytes);
}

// One of a backtrace: the program file's name and the address say where the crash was.
bool isFrame(const std::string& line) {
    return line.starts_with('/') && line.ends_with(']') && line.find("[0x") != std::string::npos;
}

// Where the path begins whose slash stands at `slash`, else npos: "60 km/h" and "AMD / Mesa" hold none.
size_t pathStart(const std::string& line, size_t slash) {
    if (slash + 1 == line.size() || std::strchr(" \t\r/:\"'", line[slash + 1])) return std::string::npos;
    size_t start = slash;
    if (start > 0 && line[start - 1] == '~')
        --start;
    else
        for (int dots = 0; dots < 2 && start > 0 && line[start - 1] == '.'; ++dots) --start;
    const unsigned char before = start > 0 ? line[start - 1] : ' ';
    return std::isalnum(before) || std::strchr("_.)/", before) ? std::string::npos : start;
}

// A path may hold blanks and quotes, so it goes up to the quote that matches the one before it, the colon in front of what is
// said about it, or the end of the line. No regular expression: theirs overflow the stack on a long line.
std::string withoutPaths(const std::string& line, AfterPath after) {
    std::string clean;
    size_t done = 0;
    for (size_t slash = 0; (slash = line.find('/', slash)) != std::string::npos; slash = std::max(slash + 1, done)) {
        const size_t start = pathStart(line, slash);
        if (start == std::string::npos) continue;
        clean += line.substr(done, start - done) + "(path)";
        if (after == AfterPath::Cut) return clean;
        const char quote = start > 0 ? line[start - 1] : ' ';
        done = std::min(line.find(": ", slash), line.size());
        if (quote == '"' || quote == '\'') done = std::min(line.find(quote, slash), done);
    }
    return clean + line.substr(done);
}

}  // namespace

std::string shortLine(std::string text, size_t mostBytes) {
    const std::string ellipsis = "...";
    if (text.size() > mostBytes) text = beginning(text, mostBytes - std::min(mostBytes, ellipsis.size())) + ellipsis;
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

std::string shortFileName(const std::string& name) { return beginning(name, kLongestFileName); }

std::string parseProblem(const std::string& document, const std::string& failure) {
    const std::string mark = "<<<<<<< ";
    const bool unmerged = document.starts_with(mark) || document.find('\n' + mark) != document.npos;
    return unmerged ? "a merge left two versions of it in the file: choose one of them first" : failure;
}

std::string withoutFileNames(const std::string& text, AfterPath after) {
    std::istringstream lines(text);
    std::string clean;
    for (std::string line; std::getline(lines, line);)
        clean += (isFrame(line) ? line.substr(line.rfind('/') + 1) : withoutPaths(line, after)) + '\n';
    return clean;
}
