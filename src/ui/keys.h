#pragma once

namespace ui {

void keyUsed(int key);  // it did its work: nothing else in this frame takes the press for its own

}  // namespace ui
