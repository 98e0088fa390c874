#pragma once
// Asks what shall become of unsaved changes before their document is closed.

#include <string>

enum class UnsavedAnswer { None, Save, Discard };

void openUnsavedDialog();
UnsavedAnswer unsavedDialog(const std::string& document);  // every frame; None while open and when cancelled
