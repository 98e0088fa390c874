#include "scenario/signal_check.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <map>
#include <utility>

#include "model/text.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_groups.h"
#include "topology/conflict_points.h"

namespace {

constexpr float kLongCycle = 180;  // s

std::string quoted(const std::string& name) { return '"' + name + '"'; }

bool released(SignalState state) {
    return state == SignalState::Green || state == SignalState::Amber || state == SignalState::FlashingAmber;
}

class ProgramCheck {
public:
    ProgramCheck(const Network& map, const GeoCache& geo, const Node& node)
        : map_(map),
          program_(node.program),
          ends_(roadEnds(map, geo, node.id)),
          moves_(nodeMoves(map, geo, node, ends_)),
          conflicts_(conflictPoints(moves_)),
          controlling_(moves_.size()) {
        for (size_t i = 0; i < moves_.size(); ++i)
            for (int group = 0; group < int(program_.groups.size()); ++group)
                if (groupControlsMove(program_.groups[group], moves_[i])) controlling_[i].push_back(group);
    }

    std::vector<SignalIssue> run() {
        if (program_.groups.empty() || program_.stages.empty()) {
            add(true, "The program has no signal groups or no stages.");
            return std::move(issues_);
        }
        const int stages = int(program_.stages.size());
        for (int group = 0; group < int(program_.groups.size()); ++group) checkGroup(group);
        for (const RoadEnd& end : ends_)
            if (!end.inLanes.empty()) checkApproach(end);
        for (int stage = 0; stage < stages; ++stage) {
            checkVehicles(stage);
            checkCrossings(stage);
        }
        if (stages > 1)
            for (int stage = 0; stage < stages; ++stage) checkAmber(stage);
        for (int group = 0; group < int(program_.groups.size()); ++group)
            if (program_.groups[group].kind == SignalGroup::Kind::Pedestrians) checkWalk(group);
        for (int stage = 0; stage < stages; ++stage) checkTimes(stage);
        checkDetectors();
        const float cycle = cycleLength(program_);
        if (cycle > kLongCycle)
            add(false, formatted("The cycle is %.0f s; above about 120 s waits get long and queues spill back.", cycle));
        return std::move(issues_);
    }

private:
    using GroupPair = std::pair<int, int>;

    void add(bool error, std::string text, int stage = -1, int group = -1, int other = -1) {
        issues_.push_back({error, stage, group, other, std::move(text)});
    }

    bool meetsHere(uint32_t road) const {
        return std::any_of(ends_.begin(), ends_.end(), [&](const RoadEnd& end) { return end.road == road; });
    }

    SignalState shown(int stage, int group) const { return stateOf(program_.stages[stage], group); }
    bool released(int stage, int group) const { return ::released(shown(stage, group)); }

    void checkGroup(int index) {
        const SignalGroup& group = program_.groups[index];
        const std::string name = quoted(group.name);
        if (group.roads.empty()) add(true, name + " controls no approach.", -1, index);
        for (const uint32_t road : group.roads)
            if (!meetsHere(road))
                add(true, name + " refers to road " + std::to_string(road) + ", which no longer meets this junction.", -1, index);

        const auto green = [&](const SignalStage& stage) { return stateOf(stage, index) == SignalState::Green; };
        if (std::none_of(program_.stages.begin(), program_.stages.end(), green)) add(false, name + " is never green.", -1, index);

        const auto controls = [&](const std::vector<int>& groups) { return std::count(groups.begin(), groups.end(), index) > 0; };
        if (group.kind == SignalGroup::Kind::Vehicles && !group.roads.empty() &&
            std::none_of(controlling_.begin(), controlling_.end(), controls))
            add(false, name + " controls no movement (its turns are not made from its approaches).", -1, index);
    }

    void checkApproach(const RoadEnd& end) {
        int forgotten = 0;
        for (size_t i = 0; i < moves_.size(); ++i)
            forgotten += moves_[i].fromRoad == end.road && moves_[i].fromEnd == end.end && controlling_[i].empty();
        if (forgotten)
            add(true, formatted("%d movement(s) from the %s approach (road %u) belong to no signal group: they never get green.",
                                forgotten, approachName(map_, end).c_str(), end.road));
    }

    void checkVehicles(int stage) {
        std::map<GroupPair, int> crossing, merging;  // points of each pair of groups
        for (const ConflictPoint& point : conflicts_) {
            if (point.kind == ConflictPoint::Kind::Diverging) continue;
            const bool merges = point.kind == ConflictPoint::Kind::Merging;
            if (!merges && oneGivesWay(map_, ends_, moves_[point.moveA], moves_[point.moveB])) continue;
            for (const int a : controlling_[point.moveA])
                for (const int b : controlling_[point.moveB])
                    if (released(stage, a) && released(stage, b)) ++(merges ? merging : crossing)[std::minmax(a, b)];
        }
        const std::string name = quoted(program_.stages[stage].name);
        const auto groupName = [&](int group) { return program_.groups[group].name.c_str(); };
        for (const auto& [pair, points] : crossing) {
            const auto [a, b] = pair;
            add(true,
                name + (a == b ? formatted(": %s releases crossing movements of its own (%d crossing point(s)).", groupName(a),
                                           points)
                               : formatted(": %s and %s are released together but their movements cross (%d point(s)).",
                                           groupName(a), groupName(b), points)),
                stage, a, b);
        }
        for (const auto& [pair, points] : merging)
            if (const auto [a, b] = pair; a != b)
                add(false,
                    name + formatted(": %s and %s merge into the same lane while both released (%d point(s)).", groupName(a),
                                     groupName(b), points),
                    stage, a, b);
    }

    void checkCrossings(int stage) {
        for (int index = 0; index < int(program_.groups.size()); ++index) {
            const SignalGroup& group = program_.groups[index];
            if (group.kind == SignalGroup::Kind::Vehicles || !released(stage, index)) continue;
            for (const uint32_t road : group.roads) checkCrossing(stage, index, road);
        }
    }

    // Straight traffic runs over a crossing on its way in and on its way out.
    void checkCrossing(int stage, int group, uint32_t road) {
        int straight = 0, turning = 0;
        for (size_t i = 0; i < moves_.size(); ++i) {
            if (moves_[i].fromRoad != road && moves_[i].toRoad != road) continue;
            const int releases = int(std::count_if(controlling_[i].begin(), controlling_[i].end(),
                                                   [&](int vehicles) { return released(stage, vehicles); }));
            (moves_[i].kind == kTurnStraight ? straight : turning) += releases;
        }
        const std::string name = quoted(program_.stages[stage].name);
        const char* walkers = program_.groups[group].name.c_str();
        if (straight)
            add(true,
                name + formatted(": %s walk across road %u while its traffic goes straight through the crossing.", walkers, road),
                stage, group);
        else if (turning)
            add(false,
                name + formatted(": %s walk across road %u while %d turning movement(s) cross them (permissive: turning traffic "
                                 "must give way).",
                                 walkers, road, turning),
                stage, group);
    }

    void checkAmber(int stage) {
        const int next = (stage + 1) % int(program_.stages.size());
        for (int index = 0; index < int(program_.groups.size()); ++index) {
            if (program_.groups[index].kind != SignalGroup::Kind::Vehicles || shown(stage, index) != SignalState::Green ||
                shown(next, index) != SignalState::Red)
                continue;
            add(true,
                program_.groups[index].name + " goes from green straight to red (" + quoted(program_.stages[stage].name) +
                    " to " + quoted(program_.stages[next].name) + ") with no amber.",
                stage, index);
        }
    }

    // From the first green of a walk, around the end of the cycle too, to the moment when the crossing has to be clear.
    void checkWalk(int index) {
        const int stages = int(program_.stages.size());
        float width = 0;  // of the widest crossing
        for (const RoadEnd& end : ends_)
            if (groupControlsCrossing(program_.groups[index], end.road)) width = std::max(width, crossingWidth(map_, end));
        const float needed = width / kClearanceSpeed;
        for (int first = 0; first < stages; ++first) {
            const int before = (first + stages - 1) % stages;
            if (shown(first, index) != SignalState::Green || (stages > 1 && shown(before, index) == SignalState::Green)) continue;
            float walk = 0;
            for (int i = 0; i < stages && released((first + i) % stages, index); ++i)
                walk += std::max(0.f, program_.stages[(first + i) % stages].duration);
            if (walk < needed)
                add(false,
                    formatted("%s: %.0f s of walk and clearance, but crossing %.1f m at 1.2 m/s takes %.0f s.",
                              program_.groups[index].name.c_str(), walk, width, std::ceil(needed)),
                    first, index);
        }
    }

    void checkTimes(int index) {
        const SignalStage& stage = program_.stages[index];
        const std::string name = quoted(stage.name);
        if (!stage.actuated && !(stage.duration > 0)) add(false, name + " lasts no time.", index);
        if (stage.actuated && stage.detectors.empty())
            add(true, name + " is actuated but no detector calls it: it never runs.", index);
        if (stage.actuated && stage.minGreen > stage.maxGreen) add(true, name + ": maximum green below the minimum.", index);
        for (const int detector : stage.detectors)
            if (detector < 0 || detector >= int(program_.detectors.size()))
                add(true, name + " refers to a detector that does not exist.", index);
    }

    void checkDetectors() {
        for (const SignalDetector& detector : program_.detectors)
            if (!meetsHere(detector.road))
                add(true, "Detector " + quoted(detector.name) + " is on road " + std::to_string(detector.road) +
                              ", which no longer meets this junction.");
    }

    const Network& map_;
    const SignalProgram& program_;
    const std::vector<RoadEnd> ends_;
    const std::vector<LaneMove> moves_;
    const std::vector<ConflictPoint> conflicts_;
    std::vector<std::vector<int>> controlling_;  // vehicle groups of each movement
    std::vector<SignalIssue> issues_;
};

}  // namespace

std::vector<SignalIssue> signalIssues(const Network& map, const GeoCache& geo, uint32_t id) {
    const Node* node = map.node(id);
    if (!node || !node->program.enabled) return {};
    return ProgramCheck(map, geo, *node).run();
}

bool oneGivesWay(const Network& map, const std::vector<RoadEnd>& ends, const LaneMove& a, const LaneMove& b) {
    constexpr float kOncoming = -0.5f;  // cosine between the ways into the junction
    const auto wayIn = [&](const LaneMove& move) {
        for (const RoadEnd& end : ends)
            if (end.road == move.fromRoad && end.end == move.fromEnd) return end.dir;
        return glm::vec3(0);
    };
    return ((a.kind | b.kind) & turnsAcrossOncoming(map)) || glm::dot(wayIn(a), wayIn(b)) < kOncoming;
}
