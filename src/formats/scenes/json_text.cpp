#include "formats/scenes/json_text.h"

#include <nlohmann/json.hpp>

namespace {

constexpr size_t kPiece = 1 << 16;  // bytes handed on at once

}  // namespace

void JsonText::newLine(int level) {
    if (indent_ >= 0) text_.append(1, '\n').append(size_t(indent_) * level, ' ');
}

void JsonText::append(const nlohmann::json& value, int level) {
    const std::string dumped = value.dump(indent_, ' ', false, nlohmann::json::error_handler_t::replace);
    // Line feeds inside of texts are escaped, so each one begins a line of the document.
    for (size_t from = 0; from < dumped.size();) {
        const size_t line = std::min(dumped.find('\n', from), dumped.size());
        text_.append(dumped, from, line - from);
        if (line < dumped.size()) newLine(level);
        from = line + 1;
    }
    if (text_.size() < kPiece) return;
    sink_(text_);
    text_.clear();
}

void JsonText::startKey(const std::string& key) {
    text_ += empty_ ? '{' : ',';
    empty_ = false;
    newLine(1);
    text_ += '"' + key + (indent_ >= 0 ? "\": " : "\":");
}

void JsonText::member(const std::string& key, const nlohmann::json& value) {
    startKey(key);
    append(value, 1);
}

void JsonText::list(const std::string& key, size_t count, const std::function<nlohmann::json(size_t)>& element) {
    startKey(key);
    text_ += '[';
    for (size_t i = 0; i < count; ++i) {
        if (i > 0) text_ += ',';
        newLine(2);
        append(element(i), 2);
    }
    if (count > 0) newLine(1);
    text_ += ']';
}

void JsonText::end() {
    if (empty_) text_ += '{';
    newLine(0);
    text_ += '}';
    sink_(text_);
    text_.clear();
}
