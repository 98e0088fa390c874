#pragma once
// In a field for one number a comma is the decimal point, as on the number block of most European keyboards. ImGui would drop it,
// and make 75 of 7,5.

#include <string>

// For a new ImGui context, after its backend: numbers that are pasted.
void takeCommasInPastedNumbers();

// Right after `ImGui::InputDouble` and its like, which ImGui does not tell from fields for text.
void fieldTakesNumber();

// What the field with the caret takes it for. The colon of a time would be dropped, too.
unsigned typedLetter(unsigned letter);

// The number that a text stands for, with a point for its decimals: "1,234.5" and "1.234,5" are 1234.5, "48,137, 11,575"
// is 48.137.
std::string pastedNumber(std::string text);
