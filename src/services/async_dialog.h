#pragma once
// A file dialog that runs while the program goes on drawing. Each screen has one at a time.

#include <functional>
#include <future>
#include <string>

struct AsyncDialog {
    std::future<std::string> result;  // the chosen path, "" when cancelled
    int kind = 0;                     // what the answer is for

    // Does nothing while another dialog is open.
    void start(int what, std::function<std::string()> ask);
    // True once, when the answer is there.
    bool poll(int& what, std::string& path);
};
