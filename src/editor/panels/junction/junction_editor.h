#pragma once
// The junction editor's window: a plan of one node on the left, its rules on the right. What is known of the node is worked out
// in every frame and handed from part to part.

#include <functional>
#include <vector>

#include "editor/editor.h"
#include "topology/conflict_points.h"
#include "topology/movements.h"

struct JunctionView {
    uint32_t node = 0;
    std::vector<RoadEnd> ends;
    std::vector<Node::Rule> rules;         // of each end
    std::vector<LaneMove> moves;           // `JunctionEditor::selected` and `hover` are places in this list
    std::vector<LaneMove> legal;           // what traffic may do...
    std::vector<int> legalIndex;           // ...and where it stands in `moves`
    std::vector<ConflictPoint> conflicts;  // between `legal`
    bool planHovered = false;
    bool changed = false;  // an edit was made in this frame
};

void editJunction(Editor& editor, JunctionView& view, const std::function<void(Node&)>& change);

const char* turnName(uint8_t turn);
const char* ruleName(Node::Rule rule);  // "-" for none
inline Node::LaneLink linkOf(const LaneMove& move) { return {move.fromRoad, move.toRoad, move.fromLane, move.toLane}; }

// The plan (junction_plan.cpp).
void junctionPlan(Editor& editor, JunctionView& view);

// Connections from lane to lane (junction_links.cpp). Every edit of them starts from the automatic ones.
void toggleLaneLink(Editor& editor, JunctionView& view, const Node::LaneLink& link);
void removeLaneLink(Editor& editor, JunctionView& view, const Node::LaneLink& link);
void laneLinkSection(Editor& editor, JunctionView& view);

// Who may go, and who goes first (junction_rules.cpp).
void junctionSummary(const JunctionView& view);
void junctionControlSection(Editor& editor, JunctionView& view);
void approachSection(Editor& editor, JunctionView& view);
void allowedMovesSection(Editor& editor, JunctionView& view);

// Traffic lights (junction_signals.cpp).
void junctionSignalSection(Editor& editor, JunctionView& view);

struct JunctionEditor {
    uint32_t node = 0;  // 0 = closed
    uint32_t pickRoad = 0;
    int pickLane = -1;
    int selected = -1, hover = -1;  // movements
    int hoverConflict = -1;
    float zoom = 1;
};

bool openJunctionEditor(Editor& editor, uint32_t node);
