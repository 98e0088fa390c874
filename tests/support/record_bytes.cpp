#include "support/record_bytes.h"

#include <type_traits>

namespace {

// Takes each record apart by its fields: a new one doesn't compile until it is named here, too.
struct Bytes {
    std::string out;

    template <class... T>
    Bytes& operator()(const T&... values) {
        (put(values), ...);
        return *this;
    }

    template <class T>
    requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) void put(const T& value) {
        out.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    void put(const std::string& text) { (*this)(text.size()), out += text; }
    void put(const glm::vec2& p) { (*this)(p.x, p.y); }
    void put(const glm::vec3& p) { (*this)(p.x, p.y, p.z); }
    template <class A, class B>
    void put(const std::pair<A, B>& pair) {
        (*this)(pair.first, pair.second);
    }
    template <class T>
    void put(const std::vector<T>& list) {
        (*this)(list.size());
        for (const T& item : list) put(item);
    }

    void put(const Lane& l) {
        const auto& [type, width, dir, height, arrows, stopLine, crosswalk, lightsLeft, lightsRight, treesLeft, treesRight, turns,
                     speed] = l;
        (*this)(type, width, dir, height, arrows, stopLine, crosswalk, lightsLeft, lightsRight, treesLeft, treesRight, turns,
                speed);
    }
    void put(const EdgeKey& k) {
        const auto& [s, offset, shape] = k;
        (*this)(s, offset, shape);
    }
    void put(const MarkSpan& m) {
        const auto& [from, to, marking] = m;
        (*this)(from, to, marking);
    }
    void put(const EndEase& e) {
        const auto& [a, len, d, gore] = e;
        (*this)(a, len, d, gore);
    }
    void put(const Profile& p) {
        const auto& [name, lanes, marks, offset, pin, shape, spans, easeA, easeB, laneWas] = p;
        (void)laneWas;  // only during an edit of the lanes
        (*this)(name, lanes, marks, offset, pin, shape, spans, easeA, easeB);
    }
    void put(const Node::LaneLink& l) {
        const auto& [fromRoad, toRoad, fromLane, toLane] = l;
        (*this)(fromRoad, toRoad, fromLane, toLane);
    }
    void put(const SignalPhase& p) {
        const auto& [roads, green, yellow, allRed] = p;
        (*this)(roads, green, yellow, allRed);
    }
    void put(const SignalGroup& g) {
        const auto& [name, kind, roads, turns] = g;
        (*this)(name, kind, roads, turns);
    }
    void put(const SignalStage& s) {
        const auto& [name, duration, states, actuated, minGreen, maxGreen, gap, detectors] = s;
        (*this)(name, duration, states, actuated, minGreen, maxGreen, gap, detectors);
    }
    void put(const SignalDetector& d) {
        const auto& [name, road, lane, distance, length, button] = d;
        (*this)(name, road, lane, distance, length, button);
    }
    void put(const SignalProgram& p) {
        const auto& [enabled, groups, stages, detectors, offset] = p;
        (*this)(enabled, groups, stages, detectors, offset);
    }
};

}  // namespace

std::string bytesOf(const Node& n) {
    const auto& [id, pos, cornerRadius, control, roundaboutRadius, islandRadius, bindWorld, bindNode, split, trunk, banned,
                 manualLinks, links, rules, phases, signalOffset, program] = n;
    return Bytes()(id, pos, cornerRadius, control, roundaboutRadius, islandRadius, bindWorld, bindNode, split, trunk, banned,
                   manualLinks, links, rules, phases, signalOffset, program)
        .out;
}

std::string bytesOf(const Road& r) {
    const auto& [id, a, b, ctrl, profile, lightsLeft, lightsRight, lightSpacing, lightModel, treesLeft, treesRight, treeSpacing,
                 treeModel, crosswalkA, crosswalkB, stopLineA, stopLineB, arrows, offA, offB, bankMode, bank, bankMax] = r;
    return Bytes()(id, a, b, ctrl, profile, lightsLeft, lightsRight, lightSpacing, lightModel, treesLeft, treesRight, treeSpacing,
                   treeModel, crosswalkA, crosswalkB, stopLineA, stopLineB, arrows, offA, offB, bankMode, bank, bankMax)
        .out;
}

std::string bytesOf(const Decal& d) {
    const auto& [id, kind, road, s, t, rot, length, pos] = d;
    return Bytes()(id, kind, road, s, t, rot, length, pos).out;
}

std::string bytesOf(const Sign& sign) {
    const auto& [id, road, s, lateral, facing, kind, value] = sign;
    return Bytes()(id, road, s, lateral, facing, kind, value).out;
}

std::string bytesOf(const Prop& p) {
    const auto& [id, model, pos, yaw, scale] = p;
    return Bytes()(id, model, pos, yaw, scale).out;
}

std::string bytesOf(const Pier& p) {
    const auto& [id, road, s, lateral, width] = p;
    return Bytes()(id, road, s, lateral, width).out;
}

std::string bytesOf(const Tunnel& t) {
    const auto& [id, road, s0, s1, diameter, automatic] = t;
    return Bytes()(id, road, s0, s1, diameter, automatic).out;
}

std::string bytesOf(const Barrier& b) {
    const auto& [id, road, kind, s0, s1, line, shift] = b;
    return Bytes()(id, road, kind, s0, s1, line, shift).out;
}

std::string bytesOf(const Area& a) {
    const auto& [id, road, kind, pts, height] = a;
    return Bytes()(id, road, kind, pts, height).out;
}
