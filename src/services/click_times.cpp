#include "services/click_times.h"

#include <X11/Xlib.h>

// GLFW's own header for this asks for more of X11 than is installed with it. GLFW for Wayland does not have the function.
extern "C" __attribute__((weak)) Display* glfwGetX11Display();

WaitingInput waitingInput() {
    WaitingInput waiting;
    Display* display = glfwGetX11Display ? glfwGetX11Display() : nullptr;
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
