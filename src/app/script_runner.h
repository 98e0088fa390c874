#pragma once
// Drives the window from a text file, as a person would, for tests and pictures. One command a line, # begins a comment:
//
//   wait 0.5            seconds                       key ctrl+z      press and release; also "key down w", "key up w"
//   wait 10 frames                                    text Main Street
//   mouse 400 300       move                          shot FILE.png   saves the window's picture
//   mouse down 400 300 right, mouse up 400 300 right  quit
//   mouse click 400 300 right, mouse wheel 400 300 -2
//
// The button is left, right or middle, left when not named.

#include <deque>
#include <string>

class ScriptRunner {
public:
    void load(const std::string& path);
    void shootFirst(const std::string& file);  // the script, if there is one, begins after that picture

    // Runs the commands that are due, at the start of a frame.
    void step();

    bool active() const { return active_; }
    bool quit() const { return quit_; }
    bool failed() const { return failed_; }  // could not be read, or holds a line that makes no sense
    void fail(const std::string& reason);    // ends the run: nobody watches it
    std::string takeShot();                  // file for a picture of this frame, or ""
    bool shootsFirst() const { return shootsFirst_; }

private:
    bool run(const std::string& line);  // false when the line makes no sense
    bool runMouse(const std::string& rest);
    bool runKey(const std::string& rest);

    std::deque<std::string> lines_;
    std::string shot_;
    bool shootsFirst_ = false;
    double resumeTime_ = 0;
    int resumeFrames_ = 0;
    bool active_ = false;
    bool quit_ = false;
    bool failed_ = false;
};
