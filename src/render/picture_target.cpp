#include "render/picture_target.h"

#include <epoxy/gl.h>

#include <algorithm>

namespace {

uint32_t pictureTexture(int width, int height) {
    GLuint texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return texture;
}

uint32_t framebufferOf(uint32_t texture) {
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    return framebuffer;
}

}  // namespace

void PictureTarget::resize(int newWidth, int newHeight, int samples) {
    GLint most = 1;
    glGetIntegerv(GL_MAX_SAMPLES, &most);
    samples = std::min(samples, most);
    if (newWidth == width && newHeight == height && samples == samples_) return;
    destroy();
    width = newWidth;
    height = newHeight;
    samples_ = samples;

    const GLsizei multi = samples > 1 ? samples : 0;
    glGenRenderbuffers(1, &colour_);
    glBindRenderbuffer(GL_RENDERBUFFER, colour_);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, multi, GL_RGBA8, width, height);
    glGenRenderbuffers(1, &depth_);
    glBindRenderbuffer(GL_RENDERBUFFER, depth_);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, multi, GL_DEPTH_COMPONENT24, width, height);
    glGenFramebuffers(1, &sceneFramebuffer_);
    glBindFramebuffer(GL_FRAMEBUFFER, sceneFramebuffer_);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, colour_);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth_);

    picture = pictureTexture(width, height);
    pictureFramebuffer_ = framebufferOf(picture);
    finished_ = pictureTexture(width, height);
    finishedFramebuffer_ = framebufferOf(finished_);
}

void PictureTarget::destroy() {
    const GLuint framebuffers[] = {sceneFramebuffer_, pictureFramebuffer_, finishedFramebuffer_};
    const GLuint buffers[] = {colour_, depth_}, textures[] = {picture, finished_};
    glDeleteFramebuffers(3, framebuffers);
    glDeleteRenderbuffers(2, buffers);
    glDeleteTextures(2, textures);
    *this = {};
}

void PictureTarget::begin() const {
    glBindFramebuffer(GL_FRAMEBUFFER, sceneFramebuffer_);
    glViewport(0, 0, width, height);
}

void PictureTarget::resolve() const {
    glBindFramebuffer(GL_READ_FRAMEBUFFER, sceneFramebuffer_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, pictureFramebuffer_);
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

void PictureTarget::beginFinished() const {
    glBindFramebuffer(GL_FRAMEBUFFER, finishedFramebuffer_);
    glViewport(0, 0, width, height);
}

void PictureTarget::show(uint32_t framebuffer, bool finished) const {
    glBindFramebuffer(GL_READ_FRAMEBUFFER, finished ? finishedFramebuffer_ : pictureFramebuffer_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glViewport(0, 0, width, height);
}
