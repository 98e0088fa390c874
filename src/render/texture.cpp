#include "render/texture.h"

#include <epoxy/gl.h>

#include <algorithm>

#include "render/gl_program.h"
#include "services/diag.h"

uint32_t uploadTexture(const uint8_t* rgba, int width, int height, TextureUse use) {
    GLuint texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, use.srgb ? GL_SRGB8_ALPHA8 : GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    glGenerateMipmap(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    const GLint wrap = use.repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
    // Mesa's software driver frays the edges of paint when it filters along one direction more than the other.
    if (epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic") && !drawnBySoftware()) {
        GLfloat most = 1;
        glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &most);
        glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, std::min(most, 8.f));
    }
    return texture;
}

uint32_t uploadTexture(const Image& image, TextureUse use) {
    return image.empty() ? 0 : uploadTexture(image.rgba.data(), image.width, image.height, use);
}

uint32_t loadTextureFile(const std::string& path, bool srgb) {
    Image image;
    if (!loadPng(image, path)) {
        diag::log("The picture %s cannot be read.", path.c_str());
        return 0;
    }
    return uploadTexture(image, {.srgb = srgb, .repeat = true});
}
