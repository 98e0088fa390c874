#pragma once
// What the shell asks before somebody's work is lost. Each question is drawn in every frame while it is asked, and gives the
// answer once: `Confirm` and `Other` as told, `Cancel` when nothing is to happen.

#include <string>

#include "ui/dialog.h"

void openUnsavedDialog();
ui::Answer unsavedDialog(const std::string& document);  // Confirm saves the changes, Other throws them away

ui::Answer changedFileDialog(const std::string& file);  // Confirm saves elsewhere, Other replaces what another program wrote

ui::Answer restoreDialog(const std::string& document, double autosaved);  // Confirm restores, Other throws the autosave away
