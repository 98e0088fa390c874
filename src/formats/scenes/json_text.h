#pragma once
// A JSON object as text, member by member: documents that name everything in a map are too large to build as one tree.

#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

class JsonText {
public:
    // Takes the text in pieces.
    using Sink = std::function<void(std::string_view)>;

    // With an indent of blanks per level, or -1 for a text without white space.
    JsonText(Sink sink, int indent) : sink_(std::move(sink)), indent_(indent) {}

    void member(const std::string& key, const nlohmann::json& value);
    // An array whose elements are made as they are written.
    void list(const std::string& key, size_t count, const std::function<nlohmann::json(size_t)>& element);
    void end();

private:
    void startKey(const std::string& key);
    void newLine(int level);
    void append(const nlohmann::json& value, int level);

    Sink sink_;
    int indent_;
    bool empty_ = true;
    std::string text_;  // not handed on yet
};
