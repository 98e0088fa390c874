#include "document/json_fields.h"

#include <glm/common.hpp>

#include "document/map_json.h"
#include "services/shown_text.h"

json worldPointToJson(const glm::vec3& point) {
    const auto inside = [](float x) { return std::clamp(float(savable(x, 0)), -kWorldReach, kWorldReach); };
    return v3({inside(point.x), inside(point.y), inside(point.z)});
}

glm::vec3 toWorldPoint(const json& value) {
    const glm::vec3 point = toVec3(value);
    if (glm::clamp(point, -kWorldReach, kWorldReach) != point)
        throw std::out_of_range("a point lies more than 10000 km from the origin: " + value.dump());
    return point;
}

const json* find(const json& object, const char* key) {
    if (!object.is_object())
        throw json::type_error::create(306, std::string("cannot use value() with ") + object.type_name(), &object);
    const auto found = object.find(key);
    return found == object.end() ? nullptr : &*found;
}

const json& member(const json& object, const char* key) {
    static const json kNone;
    const json* found = find(object, key);
    return found ? *found : kNone;
}

const json::array_t& toArray(const json& value) {
    if (!value.is_array())
        throw json::type_error::create(302, std::string("type must be array, but is ") + value.type_name(), &value);
    return value.get_ref<const json::array_t&>();
}

void failAt(const std::string& place, const std::exception& fault) {
    const std::string words = wordsOf(fault);
    constexpr int kWrongType = 302;  // the library's number: callers know its exceptions
    throw json::type_error::create(kWrongType, place + (words.starts_with('"') ? ", " : ": ") + words, nullptr);
}

std::string wordsOf(const std::exception& fault) {
    const std::string words = fault.what();
    const size_t end = words.starts_with("[json.exception") ? words.find("] ") : words.npos;
    return end == words.npos ? words : words.substr(end + 2);
}

std::string placeOf(const json& record) {
    constexpr size_t kLongest = 60;  // bytes
    if (!record.is_object()) return "";
    for (const char* key : {"id", "name"})
        if (const json* value = find(record, key))
            return '"' + std::string(key) + "\": " + shortLine(textOf(*value, -1), kLongest);
    return "";
}
