#pragma once

namespace ui {

bool commandHeld();     // Ctrl, or Cmd
void keyUsed(int key);  // it did its work: nothing else in this frame takes the press for its own

}  // namespace ui
