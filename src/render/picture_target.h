#pragma once
// Where a frame is drawn: smooth edges by several samples a pixel, resolved into a picture that can be shown again.

#include <cstdint>

class PictureTarget {
public:
    void resize(int width, int height, int samples);  // does nothing when all stay the same
    void destroy();

    void begin() const;          // the scene goes here
    void resolve() const;        // into `picture`
    void beginFinished() const;  // a pass over the whole picture, reading `picture`
    void show(uint32_t framebuffer, bool finished) const;

    uint32_t picture = 0;  // texture of the resolved scene
    int width = 0, height = 0;

private:
    int samples_ = 0;
    uint32_t sceneFramebuffer_ = 0, colour_ = 0, depth_ = 0;
    uint32_t pictureFramebuffer_ = 0;
    uint32_t finishedFramebuffer_ = 0, finished_ = 0;
};
