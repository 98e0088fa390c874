#pragma once
// How lane edits talk to the user: one sentence on why they refuse, short notes on what was adjusted to fit.

#include <string>

// Returns what a failed edit returns: false, or no id.
inline bool refuse(std::string* error, const char* reason) {
    if (error) *error = reason;
    return false;
}

inline void addNote(std::string& notes, const std::string& note) {
    if (!notes.empty()) notes += "; ";
    notes += note;
}
