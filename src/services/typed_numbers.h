#pragma once
// In a field for one number a comma is the decimal point, as on the number block of most European keyboards. ImGui would drop it,
// and make 75 of 7,5.

#include <string>

// For a new ImGui context, after its backend: numbers that are pasted.
void takeCommasInPastedNumbers();

// Right after `ImGui::InputDouble` and its like, which ImGui does not tell from fields for text.
void fieldTakesNumber();

// A typed letter as the field with the caret gets it: in a number a comma or colon becomes the decimal point, for ImGui would
// drop it.
unsigned typedLetter(unsigned letter);

// The number that a text stands for, with a point for its decimals: "1,234.5" and "1.234,5" are 1234.5, "48,137, 11,575"
// is 48.137.
std::string pastedNumber(std::string text);
