#pragma once
// Roads and cross-sections from one place to another.

#include <cstdint>
#include <vector>

class Editor;
struct Profile;

std::vector<uint32_t> pickedRoads(const Editor& editor);
void copyRoads(Editor& editor);
bool clipboardHasRoads();
void pasteRoads(Editor& editor);
void applyProfileTo(Editor& editor, const Profile& profile, const std::vector<uint32_t>& roads, bool keepShape);
void matchNeighbour(Editor& editor, uint32_t road);
