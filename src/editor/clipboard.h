#pragma once
// Roads and cross-sections from one place to another.

#include <cstdint>
#include <functional>
#include <vector>

class Editor;
struct Profile;
struct Road;

std::vector<uint32_t> pickedRoads(const Editor& editor);
void copyRoads(Editor& editor);
bool clipboardHasRoads();
void pasteRoads(Editor& editor);
// Gives roads other lanes, as one undo step. What belongs to the old ones follows (`Network::setLanes`), and the ground makes
// room for wider roads.
void replaceLanes(Editor& editor, const std::vector<uint32_t>& roads, const std::function<Profile(const Road&)>& lanesFor);
void applyProfileTo(Editor& editor, const Profile& profile, const std::vector<uint32_t>& roads, bool keepShape);
void matchNeighbour(Editor& editor, uint32_t road);
