#pragma once
// A linked shader program and its uniforms by name.

#include <cstdint>
#include <glm/fwd.hpp>
#include <string>
#include <unordered_map>

bool drawnBySoftware();  // there is no graphics card: Mesa draws on the processor

class GlProgram {
public:
    // The error is the driver's log. Most programs have no geometry stage.
    bool build(const std::string& vertex, const std::string& fragment, std::string* error, const std::string& geometry = "");
    void destroy();
    void use() const;

    // For the program in use. Names that the shader does not have are ignored.
    void set(const char* name, int value);
    void set(const char* name, float value);
    void set(const char* name, const glm::vec2& value);
    void set(const char* name, const glm::vec3& value);
    void set(const char* name, const glm::vec4& value);
    void set(const char* name, const glm::mat4& value);

private:
    int location(const char* name);

    uint32_t id_ = 0;
    std::unordered_map<std::string, int> locations_;
};
