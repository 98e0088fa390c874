#pragma once
// The rows of inspectors and tool panels: a caption on the left, a field on the right, all in line.
//
// `editor` is the one whose map the value belongs to: a field then makes one undo step from being taken up until it is let go,
// and none while nothing changes. For a setting of the program it is null. Every row returns whether the value changed.

#include <imgui.h>

#include <glm/vec3.hpp>
#include <initializer_list>
#include <type_traits>

#include "editor/editor.h"
#include "model/vocabulary.h"

struct DragRange {
    float speed;  // per pixel
    float min, max;
};

bool dragRow(Editor* editor, const char* label, float& value, const DragRange& range, const char* format);
// For a value that is `automatic` while it is 0. Dragged, it starts at what that stands for.
bool automaticRow(Editor* editor, const char* label, float& value, float automatic, const DragRange& range, const char* format);
bool placeRow(Editor* editor, const char* label, glm::vec3& place, float speed, const char* format = "%.3f");
bool sliderRow(Editor* editor, const char* label, float& value, float min, float max, const char* format);
// For a setting, finer towards its small values.
bool logSliderRow(const char* label, float& value, float min, float max, const char* format);
bool tickBox(Editor& editor, const char* label, bool& value);  // of the map; settings use ImGui's own

// A list to choose from. Choosing the present value counts too; -1 when nothing was chosen.
int choiceRow(const char* label, int current, int count, const char* (*name)(int));
bool markingRow(const char* label, Marking& marking);

// Radio buttons side by side, as many as fit. Any click counts.
bool radioButtons(int& value, std::initializer_list<const char*> labels);
template <class Choice>
requires std::is_enum_v<Choice>
bool radioButtons(Choice& value, std::initializer_list<const char*> labels) {
    int number = int(value);
    const bool clicked = radioButtons(number, labels);
    value = Choice(number);
    return clicked;
}

// A flat button for what is rarely needed.
bool smallButton(const char* label);
// Whether this click on a row's "x" or fix counts. The next row moves up under the pointer, and a double-click means only one.
bool firstClick(bool clicked);
ImVec2 smallPadding();  // inside it

bool wideButton(const char* label);  // as wide as the panel

// Starts a row for a field of another kind, which fills the width that is left.
void rowCaption(const char* label);

void note(const char* format, ...) IM_FMTARGS(1);     // what a reader may skip
void warning(const char* format, ...) IM_FMTARGS(1);  // what nobody should

// Right after a widget of the map's, in every frame and before its change is carried out: makes the undo step.
void fieldStep(Editor& editor, bool changed);

// Edits a copy, so that the undo step is made before the value changes: some widgets do both in one frame.
template <class Value, class Widget>
bool editInPlace(Editor* editor, Value& value, const Widget& widget) {
    Value edited = value;
    const bool changed = widget(edited);
    if (editor) fieldStep(*editor, changed);
    if (changed) value = edited;
    return changed;
}
