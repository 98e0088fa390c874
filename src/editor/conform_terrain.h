#pragma once

#include <cstdint>
#include <vector>

class Editor;

// Brings the ground to just under the roads, as one undo step.
void conformTerrain(Editor& editor, const std::vector<uint32_t>& roads);

// Makes room for what was just drawn along the ground, as part of the edit that drew it: one road, or the two of a ring.
void shapeGroundUnder(Editor& editor, const std::vector<uint32_t>& drawn);

// The same for junctions that grew, or roads at them, as part of the edit that let them.
void shapeGroundAround(Editor& editor, const std::vector<uint32_t>& junctions);

// The same for a junction of roads that passed over one another, as part of the edit that joined them: the upper one's way down
// is no bridge.
void fillUnderJoined(Editor& editor, uint32_t junction);

// m of ground over a road that are dug away. What is higher stays for the Tunnels tool.
inline constexpr float kBelowAnyTunnel = 6;  // nobody bores one through less
inline constexpr float kDeepestCut = 30;     // where nobody asked for a height that only a tunnel has

// Makes room for the roads at these nodes that the ground covers. The others keep what was sculpted there.
void uncoverRoads(Editor& editor, const std::vector<uint32_t>& nodes, float deepestCut = kBelowAnyTunnel);

// The same after any edit that moved roads or gave them another shape, as part of its undo step: also where others run on from
// them, for these bend with them.
void uncoverEdited(Editor& editor, float deepestCut = kBelowAnyTunnel);

// Says so when the last edit, which shaped the ground, put some over a road that lay free.
void tellOfCovered(Editor& editor);
