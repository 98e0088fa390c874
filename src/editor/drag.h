#pragma once

class Editor;

void updateDrag(Editor& editor);
