#pragma once
// What the editors of a scenario's parts share: every change is one undo step, and a number may be left to a parameter.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "editor/panels/fields.h"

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

// Warns beside results of an earlier run when the scenario or the map is no longer what was run. Parameters
// that the results name a value of may have another one by now.
void tellIfOutdated(const Editor& editor, const Scenario& now, Scenario run, int revision, const std::vector<int>& named);

std::vector<ScenarioRows::Choice> signalledJunctions(const Network& map);

// An actor's, a parameter's or an event's name is one word in the files that simulators read.
void joinWords(std::string& name);

void sameLineIfRoom(float width);  // px at an interface scale of 1
