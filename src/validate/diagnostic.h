#pragma once
// What a check found in a map, and how to mend it.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

enum class Severity : int { Error, Warning, Note };

// One change offered with a finding; `applyDiagFix` makes it.
struct DiagFix {
    enum Type : int {
        kOpenJunction,  // opens an editor; changes nothing
        kAutomaticLinks,
        kAllTurns,
        kAllowMovements,  // of the road `other` at the node: into it with `kInto` as the index, else from it
        kTurnRound,
        kDropStaleLinks,
        kDefaultPriority,
        kJoinCrossing,  // the roads `id` and `other` near `pos`
        kJoinEnds,
        kDeleteRoad,
        kSmoothCurve,
        kEvenGrade,
        kLaneWidth,
        kDropLaneChanges,
        kFillPiers,
        kDeleteTunnel,
        kTrimTunnel,
        kTrimBarrier,
        kOpenTraffic,   // these two...
        kOpenScenario,  // ...open an editor, too
        kLowerLimit,
        kBankCurve,
        kEaseJoin,   // the road `other` at the node
        kFillGore,   // a value of 1 copies the edges to the branch without any
        kRaiseOver,  // the road `id` over the road `other` near `pos`
    };
    static constexpr int kInto = -2;

    Type type = kOpenJunction;
    std::string label;   // the button's text
    uint32_t id = 0;     // the road, node, tunnel or barrier that changes
    uint32_t other = 0;  // another road, or the road at a node
    int index = -1;      // a lane
    float value = 0;     // a width, a speed, a switch, or which scenario it is
    glm::vec3 pos{0};

    bool opensEditor() const { return type == kOpenJunction || type == kOpenTraffic || type == kOpenScenario; }
    bool operator==(const DiagFix&) const = default;
};

struct Diagnostic {
    enum class Target : int { None, Road, Node, Lane, Tunnel, Barrier, Pier };

    Severity severity = Severity::Error;
    std::string code;  // stable, such as "crossing-no-junction"
    std::string message;
    Target target = Target::None;
    uint32_t id = 0;   // of the target; a lane's road
    int sub = -1;      // index of the lane
    float param = -1;  // station on the road, where a check knows it
    glm::vec3 pos{0};  // where to look; the origin stands for no place
    std::vector<DiagFix> fixes;
};
