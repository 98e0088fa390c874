#include "formats/xml_text.h"

#include <cmath>

#include "model/number_text.h"

void appendNumber(std::string& text, double value) {
    constexpr double kNothing = 1e-12;
    if (std::abs(value) < kNothing)
        text += '0';
    else
        appendGeneral(text, value, 9);
}

void appendEscaped(std::string& text, std::string_view value) {
    for (const char c : value) {
        switch (c) {
            case '"':
                text += "&quot;";
                break;
            case '&':
                text += "&amp;";
                break;
            case '<':
                text += "&lt;";
                break;
            case '>':
                text += "&gt;";
                break;
            default:
                // XML has no way to write the other control characters.
                if (static_cast<unsigned char>(c) >= 0x20 || c == '\t' || c == '\n' || c == '\r') text += c;
        }
    }
}

std::string esc(std::string_view text) {
    std::string escaped;
    appendEscaped(escaped, text);
    return escaped;
}

std::string commentText(std::string_view text) {
    std::string safe = esc(text);
    for (size_t i = 1; i < safe.size(); ++i)
        if (safe[i] == '-' && safe[i - 1] == '-') safe.insert(i, 1, ' ');
    if (safe.ends_with('-')) safe += ' ';
    return safe;
}

void Xml::beginTag(const char* name) {
    finishTag();
    text.append(2 * (indent_ + open_.size()), ' ').append(1, '<').append(name);
    open_.push_back(name);
    tagOpen_ = true;
}

void Xml::end() {
    const char* name = open_.back();
    open_.pop_back();
    if (tagOpen_)
        text += "/>\n";
    else
        text.append(2 * (indent_ + open_.size()), ' ').append("</").append(name).append(">\n");
    tagOpen_ = false;
}

void Xml::element(const char* name, std::string_view content) {
    finishTag();
    text.append(2 * (indent_ + open_.size()), ' ').append(1, '<').append(name).append(1, '>');
    appendEscaped(text, content);
    text.append("</").append(name).append(">\n");
}

void Xml::raw(std::string_view lines) {
    if (lines.empty()) return;
    finishTag();
    text += lines;
}

void Xml::finishTag() {
    if (tagOpen_) text += ">\n";
    tagOpen_ = false;
}
