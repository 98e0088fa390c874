#pragma once

namespace ui {

bool commandHeld();  // Ctrl, or Cmd
bool shiftHeld();
bool pressed(int key, bool repeat = false);  // in this frame; `repeat` = also while it is held
bool panelsHaveKeys();                       // Tab and the arrows go through a panel, where the user wishes that
void consumeKey(int key);                    // `pressed` is false for it for the rest of the frame
void consumeKeys();                          // the same for all that went down in this frame

// Menus and lists that drop down: ImGui closes them by Esc only while it moves the focus by keys. Dialogs answer it themselves.
void closePopupByKey();

}  // namespace ui
