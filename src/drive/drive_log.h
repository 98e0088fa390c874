#pragma once
// What a drive has to say: a line for the driver now, and a list to read afterwards.

#include <string>
#include <vector>

struct DriveEvent {
    float time = 0;  // s driven
    std::string text;
    bool breach = false;  // of a traffic rule
};

struct DriveLog {
    std::vector<DriveEvent> events;
    std::string message;
    float messageLeft = 0;  // s that it still shows

    void say(std::string text, float seconds) {
        message = std::move(text);
        messageLeft = seconds;
    }
    void add(DriveEvent event) {
        constexpr size_t kMost = 200;
        events.push_back(std::move(event));
        if (events.size() > kMost) events.erase(events.begin());
    }
};
