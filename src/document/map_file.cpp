#include "document/map_file.h"

#include "document/json_fields.h"
#include "document/map_json.h"
#include "services/files.h"
#include "services/text.h"

namespace {

constexpr int kFileIndent = 1;

// No document of ours nests deeper than a dozen levels. Code that walks JSON calls itself per level, so a text made of
// brackets would end the program.
constexpr int kDeepestNesting = 100;

bool nestsTooDeep(const std::string& text) {
    int depth = 0;
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (quoted) {
            if (c == '\\') ++i;
            quoted = c != '"';
        } else if (c == '"') {
            quoted = true;
        } else if (c == '[' || c == '{') {
            if (++depth > kDeepestNesting) return true;
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    return false;
}

bool unreadable(std::string* error, const std::string& sentence) { return fail(error, shortLine(sentence)); }

}  // namespace

std::string networkToString(const Network& map, int indent, bool withTerrainArrays) {
    return textOf(networkToJson(map, withTerrainArrays), indent);
}

bool networkFromString(Network& map, const std::string& text, std::string* error) {
    if (nestsTooDeep(text)) return unreadable(error, "the text nests too deep for a map");
    try {
        std::string message;
        const bool read = networkFromJson(map, json::parse(text), &message);
        if (error && !message.empty()) *error = shortLine(message);
        return read;
    } catch (const std::exception& failure) {
        return unreadable(error, failure.what());
    }
}

bool saveNetwork(const Network& map, const std::string& path, std::string* error) {
    try {
        return replaceFile(path, networkToString(map, kFileIndent, true), error);
    } catch (const std::exception& failure) {  // no memory for the text
        return unreadable(error, failure.what());
    }
}

bool loadNetwork(Network& map, const std::string& path, std::string* error) {
    std::string text;
    if (!readFile(path, text)) return unreadable(error, "cannot open " + path);
    return networkFromString(map, text, error);
}
