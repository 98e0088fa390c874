#pragma once
// A small map with the usual roads, for tests: no command shows it.

class Editor;

void buildDemo(Editor& editor);
