#pragma once
// Edits of a scenario that keep what its parts say about each other: events, triggers, criteria and parameters name actors and
// events by their place in a list. An index outside its list changes nothing.

#include <string>

#include "model/scenario.h"

// Stands where a trigger or an action named an actor that was deleted. Such a trigger never holds.
inline constexpr int kGoneActor = 1'000'000;

void eraseScenarioActor(Scenario& scenario, int actor);  // with its events; the last actor stays
void eraseScenarioEvent(Scenario& scenario, int event);
void eraseScenarioCondition(Scenario& scenario, int event, int condition);
void eraseScenarioParam(Scenario& scenario, int param);

// Whether a trigger measures from one actor to another.
bool comparesActors(ScenarioCondition::Kind kind);
// Such a trigger, or a collision, never holds between an actor and itself. Then somebody else is named, the ego if it can be.
bool namesOneActorTwice(const ScenarioEvent& event, const ScenarioCondition& condition);
void nameSomebodyElse(const Scenario& scenario, const ScenarioEvent& event, ScenarioCondition& condition);

// What an event is called in lists and exports: its own name, else one made of its actor's, `kEventNumber` and its number. An
// import knows it again by that.
inline constexpr const char* kEventNumber = "_e";
std::string eventName(const Scenario& scenario, int event);
