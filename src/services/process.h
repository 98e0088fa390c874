#pragma once
// Other programs, started with an argument list. No shell reads it, so any text may stand in an argument.

#include <stop_token>
#include <string>
#include <vector>

struct ProcessResult {
    int code = -1;       // exit code, 128 + signal, or -1 when the program could not be started
    std::string output;  // what it wrote to standard output
    std::string errors;  // and to standard error
};

// Runs a program to its end, with `input` on its standard input. `stop` ends it early.
ProcessResult runProcess(const std::vector<std::string>& arguments, const std::string& input = {},
                         const std::stop_token& stop = {});

// Starts a program that may outlive this one.
bool launchProcess(const std::vector<std::string>& arguments);

bool programInstalled(const std::string& name);
