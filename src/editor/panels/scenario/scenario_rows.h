#pragma once
// What the editors of a scenario's parts share: every change is one undo step, and a number may be left to a parameter.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "editor/panels/fields.h"
#include "editor/scenario_types.h"

struct ScenarioRows {
    struct Choice {
        int value;
        std::string text;
    };
    using Choices = std::function<std::vector<Choice>()>;  // asked for while the list is open

    Editor& editor;
    Scenario& scenario;
    bool& changed;

    // For a button or a choice.
    template <class Change>
    void edit(const Change& change) {
        changed |= ::edit(editor, [&](Network&) { change(); });
    }

    // Widths are in px at an interface scale of 1; 0 fills the row.
    std::optional<int> pick(const char* id, float width, const std::string& shown, int current, const Choices& choices);
    void pickInto(const char* id, float width, const std::string& shown, int& value, const Choices& choices);
    bool oneOrOther(const char* id, float width, bool& value, const char* off, const char* on);

    // `field` is the number's name for parameters, as `scenarioField` has it. It is shown as `perUnit` times the value.
    void number(const char* id, float width, const std::string& field, float& value, const DragRange& range, const char* format,
                float perUnit = 1, ImGuiSliderFlags flags = ImGuiSliderFlags_AlwaysClamp);
    void text(const char* id, float width, const char* hint, std::string& value);

    std::string actorName(int actor) const;  // "?" for none
    std::vector<Choice> actors(int except = -1) const;
};

// Lines about a run, above fields that change it. The next click is meant for what is under the pointer: they grow only where
// nobody points below them, and shrink, which may scroll the whole panel, only while the pointer is elsewhere. `height` is
// theirs, 0 at first.
void steadyLines(float& height, const std::function<void()>& draw);

// Warns beside results of an earlier run when the scenario or the map is no longer what was run. `named`: the parameters whose
// values stand in the results themselves. Changing those does not make the results old.
void tellIfOutdated(const Editor& editor, const Scenario& now, Scenario run, int revision, const std::vector<int>& named);

// The button after a number that leaves it to a parameter; `field` as above. Returns whether that changed.
bool uiParamField(Editor& editor, Scenario& scenario, const std::string& field, const char* id);
// A button: the next click on the map sets the place that `handle` names.
bool scenarioPointPicker(Editor& editor, const char* label, const ScHandle& handle, const ScenarioPoint& point);

std::vector<ScenarioRows::Choice> signalledJunctions(const Network& map);

// An actor's, a parameter's or an event's name is one word in the files that simulators read.
void joinWords(std::string& name);

void sameLineIfRoom(float width);  // px at an interface scale of 1
