#include "scenario/signal_steps.h"

#include <algorithm>
#include <set>

#include "geometry/traffic_lights.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_groups.h"

namespace {

std::vector<SignalStep> programSteps(const Network& map, const GeoCache& geo, const Node& node) {
    const std::map<uint32_t, int> groups = approachGroups(map, geo, node);
    const std::vector<uint32_t> roads = map.roadsAt(node.id);
    std::vector<SignalStep> steps;
    std::vector<std::string> names;
    for (const SignalStage& stage : node.program.stages) {
        if (!(stage.duration > 0)) continue;
        names.push_back(stage.name);
        SignalStep& step = steps.emplace_back();
        step.duration = stage.duration;
        for (const uint32_t road : roads)
            if (const auto group = groups.find(road); group != groups.end())
                step.states.push_back({road, stateOf(stage, group->second)});
    }
    names = signalStepNames(std::move(names));
    for (size_t i = 0; i < steps.size(); ++i) steps[i].name = names[i];
    return steps;
}

std::vector<SignalStep> phaseSteps(const Network& map, const GeoCache& geo, const Node& node) {
    std::vector<uint32_t> approaches;
    for (const uint32_t road : map.roadsAt(node.id))
        if (hasTrafficLight(map, geo, node, road)) approaches.push_back(road);
    const std::vector<SignalPhase> phases = signalPhases(map, geo, node);

    std::vector<SignalStep> steps;
    for (size_t i = 0; i < phases.size(); ++i) {
        const struct {
            const char* name;
            float duration;
            SignalState released;
        } parts[] = {{"green", phases[i].green, SignalState::Green},
                     {"yellow", phases[i].yellow, SignalState::Amber},
                     {"allred", phases[i].allRed, SignalState::Red}};
        for (const auto& part : parts) {
            if (!(part.duration > 0)) continue;
            SignalStep step{"phase" + std::to_string(i) + "_" + part.name, part.duration, {}};
            for (const uint32_t road : approaches) {
                const bool served = std::count(phases[i].roads.begin(), phases[i].roads.end(), road) > 0;
                step.states.push_back({road, served ? part.released : SignalState::Red});
            }
            steps.push_back(std::move(step));
        }
    }
    return steps;
}

// A road that was cut goes on to the junction under another id.
void renameRoads(std::vector<SignalStep>& before, const std::vector<SignalStep>& now) {
    const auto missing = [](const SignalStep& step, const SignalStep& in) {
        std::vector<uint32_t> roads;
        for (const auto& [road, state] : step.states)
            if (std::none_of(in.states.begin(), in.states.end(), [id = road](const auto& other) { return other.first == id; }))
                roads.push_back(road);
        return roads;
    };
    const std::vector<uint32_t> gone = missing(before.front(), now.front()), come = missing(now.front(), before.front());
    if (gone.size() != come.size()) return;
    for (SignalStep& step : before)
        for (auto& [road, state] : step.states)
            if (const auto at = std::find(gone.begin(), gone.end(), road); at != gone.end()) road = come[at - gone.begin()];
}

// From 0 to 1: how far two steps let the same roads go, as far as both know them.
float likeness(const SignalStep& a, const SignalStep& b) {
    constexpr float kOtherColour = 0.25f;  // green in the one, amber in the other
    float same = 0;
    int released = 0;
    for (const auto& [road, state] : a.states)
        for (const auto& [other, shown] : b.states) {
            if (other != road || (state == SignalState::Red && shown == SignalState::Red)) continue;
            ++released;
            if (state == shown)
                same += 1;
            else if (state != SignalState::Red && shown != SignalState::Red)
                same += kOtherColour;
        }
    return released ? same / float(released) : 1;
}

// For each step of the older plan the one at its place, -1 where it is gone: the way to read one list beside the other with the
// least differences.
std::vector<int> alignSteps(const std::vector<SignalStep>& before, const std::vector<SignalStep>& now) {
    constexpr float kGone = 0.5f, kOtherName = 0.1f;  // against 1 for a step that lets quite other roads go
    const size_t rows = before.size() + 1, columns = now.size() + 1;
    const auto change = [&](size_t i, size_t j) {
        const float named = before[i].name == now[j].name ? 0 : kOtherName;
        return (1 - kOtherName) * (1 - likeness(before[i], now[j])) + named;
    };
    std::vector<float> cost(rows * columns);
    for (size_t i = rows; i-- > 0;)
        for (size_t j = columns; j-- > 0;) {
            float& here = cost[i * columns + j];
            here = kGone * float(rows - 1 - i + columns - 1 - j);
            if (i + 1 == rows || j + 1 == columns) continue;
            here = std::min({change(i, j) + cost[(i + 1) * columns + j + 1], kGone + cost[(i + 1) * columns + j],
                             kGone + cost[i * columns + j + 1]});
        }
    std::vector<int> places(before.size(), -1);
    for (size_t i = 0, j = 0; i + 1 < rows && j + 1 < columns;) {
        const float here = cost[i * columns + j];
        if (here == change(i, j) + cost[(i + 1) * columns + j + 1])
            places[i++] = int(j++);
        else if (here == kGone + cost[(i + 1) * columns + j])
            ++i;
        else
            ++j;
    }
    return places;
}

// Where each step of the older plan is now. One that was moved stands among those that came in; where one is gone and none is
// like it, the plan goes on with the next.
std::vector<int> placesNow(const std::vector<SignalStep>& before, const std::vector<SignalStep>& now) {
    constexpr float kAlike = 0.5f;
    const std::vector<int> aligned = alignSteps(before, now);
    const auto stays = [&](size_t i) { return aligned[i] >= 0 && likeness(before[i], now[aligned[i]]) >= kAlike; };
    std::vector<bool> settled(now.size(), false);
    for (size_t i = 0; i < before.size(); ++i)
        if (stays(i)) settled[aligned[i]] = true;

    const auto mostAlike = [&](size_t i, bool cameIn) {
        int best = -1;
        for (size_t j = 0; j < now.size(); ++j) {
            const float alike = cameIn && settled[j] ? 0 : likeness(before[i], now[j]);
            if (alike >= kAlike && (best < 0 || alike > likeness(before[i], now[best]))) best = int(j);
        }
        return best;
    };
    const auto next = [&](size_t i) {
        for (size_t ahead = 1; ahead < before.size(); ++ahead)
            if (const int place = aligned[(i + ahead) % before.size()]; place >= 0) return place;
        return 0;
    };
    std::vector<int> places = aligned;
    for (size_t i = 0; i < before.size(); ++i) {
        if (stays(i)) continue;
        if (const int moved = mostAlike(i, true); moved >= 0) places[i] = moved;
        if (places[i] < 0) places[i] = mostAlike(i, false);
        if (places[i] < 0) places[i] = next(i);
    }
    return places;
}

}  // namespace

std::vector<std::string> signalStepNames(std::vector<std::string> stages) {
    const auto special = [](char c) { return c == '"' || c == '&' || c == '<' || c == '>'; };
    std::set<std::string> taken;
    for (size_t i = 0; i < stages.size(); ++i) {
        std::string& name = stages[i];
        std::replace_if(name.begin(), name.end(), special, '_');
        if (name.empty()) name = "stage" + std::to_string(i);
        const std::string base = name;
        for (int n = 2; !taken.insert(name).second; ++n) name = base + " " + std::to_string(n);
    }
    return stages;
}

// That which releases its straight traffic, else the first that releases any.
std::map<uint32_t, int> approachGroups(const Network& map, const GeoCache& geo, const Node& node) {
    const std::vector<SignalGroup>& groups = node.program.groups;
    std::map<uint32_t, int> chosen;
    std::set<uint32_t> straight;
    for (const LaneMove& move : nodeMoves(map, geo, node.id)) {
        if (straight.contains(move.fromRoad) || (chosen.contains(move.fromRoad) && move.kind != kTurnStraight)) continue;
        const auto group =
            std::find_if(groups.begin(), groups.end(), [&](const SignalGroup& g) { return groupControlsMove(g, move); });
        if (group == groups.end()) continue;
        chosen[move.fromRoad] = int(group - groups.begin());
        if (move.kind == kTurnStraight) straight.insert(move.fromRoad);
    }
    return chosen;
}

std::vector<SignalStep> signalSteps(const Network& map, const GeoCache& geo, uint32_t id) {
    if (!signalled(map, id)) return {};
    const Node& node = *map.node(id);
    return runsProgram(node) ? programSteps(map, geo, node) : phaseSteps(map, geo, node);
}

void followSignalSteps(Network& map, uint32_t node, std::vector<SignalStep> before, const std::vector<SignalStep>& now) {
    if (before.empty() || now.empty()) return;
    renameRoads(before, now);
    const std::vector<int> places = placesNow(before, now);
    for (Scenario& scenario : map.scenarios)
        for (ScenarioEvent& event : scenario.events)
            if (event.action == ScenarioEvent::Action::SetSignal && event.node == node && event.step >= 0)
                event.step = places[std::min(event.step, int(places.size()) - 1)];
}
