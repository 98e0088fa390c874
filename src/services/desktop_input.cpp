#include "services/desktop_input.h"

#include <X11/Xlib.h>

// GLFW's own header for this asks for more of X11 than is installed with it. GLFW for Wayland does not have the function.
extern "C" __attribute__((weak)) Display* glfwGetX11Display();

namespace {

Display* display() { return glfwGetX11Display ? glfwGetX11Display() : nullptr; }

}  // namespace

WaitingInput waitingInput() {
    WaitingInput waiting;
    Display* display = ::display();
    if (!display) return waiting;
    // Looks at every event and takes none.
    const auto note = [](Display*, XEvent* event, XPointer found) -> Bool {
        auto& input = *reinterpret_cast<WaitingInput*>(found);
        if (event->type == MotionNotify) input.newest = double(event->xmotion.time) / 1000;
        if (event->type != ButtonPress) return False;
        constexpr unsigned kLastWheel = 7;
        input.newest = double(event->xbutton.time) / 1000;
        if (event->xbutton.button < Button4 || event->xbutton.button > kLastWheel) input.presses.push_back(input.newest);
        return False;
    };
    XEvent none;
    XCheckIfEvent(display, &none, note, reinterpret_cast<XPointer>(&waiting));
    return waiting;
}

std::optional<std::bitset<256>> keysDown() {
    Display* display = ::display();
    char eights[32] = {};
    if (!display) return {};
    XQueryKeymap(display, eights);
    // All that happened before the answer has come with it.
    if (XEventsQueued(display, QueuedAlready) > 0) return {};
    std::bitset<256> keys;
    for (size_t key = 0; key < keys.size(); ++key) keys[key] = eights[key / 8] >> key % 8 & 1;
    return keys;
}
