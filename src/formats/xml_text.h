#pragma once
// XML as text, element by element.

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Nine significant digits in any locale; next to nothing is "0".
void appendNumber(std::string& text, double value);
void appendEscaped(std::string& text, std::string_view value);
std::string esc(std::string_view text);
std::string commentText(std::string_view text);  // a comment must not hold "--" or end in "-"

// xml.begin("road", "id", 7, "junction", -1); ... xml.end();
class Xml {
public:
    std::string text;

    explicit Xml(int indent = 0) : indent_(indent) {}  // levels of two blanks before the outermost elements

    template <class... Attributes>  // names and values in turn
    Xml& begin(const char* name, const Attributes&... attributes) {
        beginTag(name);
        return attrs(attributes...);
    }
    void end();  // "/>" for an element without content

    template <class... Attributes>
    void leaf(const char* name, const Attributes&... attributes) {
        begin(name, attributes...);
        end();
    }

    void element(const char* name, std::string_view content);  // <name>content</name>

    template <class Value>
    Xml& attr(const char* name, const Value& value) {
        text.append(1, ' ').append(name).append("=\"");
        if constexpr (std::is_floating_point_v<Value>)
            appendNumber(text, value);
        else if constexpr (std::is_integral_v<Value>)
            text += std::to_string(value);
        else
            appendEscaped(text, value);
        text += '"';
        return *this;
    }

    template <class Value, class... More>
    Xml& attrs(const char* name, const Value& value, const More&... more) {
        attr(name, value);
        return attrs(more...);
    }
    Xml& attrs() { return *this; }

    void raw(std::string_view lines);  // finished lines inside the open element

private:
    void beginTag(const char* name);
    void finishTag();

    int indent_;
    bool tagOpen_ = false;  // the last start tag can still take attributes
    std::vector<const char*> open_;
};
