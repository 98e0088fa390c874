#pragma once

class Editor;

void buildDemo(Editor& editor);
