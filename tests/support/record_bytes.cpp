#include "support/record_bytes.h"

#include <type_traits>

namespace {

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
        (*this)(l.type, l.width, l.dir, l.height, l.arrows, l.stopLine, l.crosswalk, l.lightsLeft, l.lightsRight, l.treesLeft,
                l.treesRight, l.turns, l.speed);
    }
    void put(const EdgeKey& k) { (*this)(k.s, k.offset, k.shape); }
    void put(const MarkSpan& m) { (*this)(m.from, m.to, m.marking); }
    void put(const EndEase& e) { (*this)(e.a, e.len, e.d, e.gore); }
    void put(const Profile& p) { (*this)(p.name, p.lanes, p.marks, p.offset, p.pin, p.shape, p.spans, p.easeA, p.easeB); }
    void put(const Node::LaneLink& l) { (*this)(l.fromRoad, l.toRoad, l.fromLane, l.toLane); }
    void put(const SignalPhase& p) { (*this)(p.roads, p.green, p.yellow, p.allRed); }
    void put(const SignalGroup& g) { (*this)(g.name, g.kind, g.roads, g.turns); }
    void put(const SignalStage& s) {
        (*this)(s.name, s.duration, s.states, s.actuated, s.minGreen, s.maxGreen, s.gap, s.detectors);
    }
    void put(const SignalDetector& d) { (*this)(d.name, d.road, d.lane, d.distance, d.length, d.button); }
    void put(const SignalProgram& p) { (*this)(p.enabled, p.groups, p.stages, p.detectors, p.offset); }
};

}  // namespace

std::string bytesOf(const Node& n) {
    return Bytes()(n.id, n.pos, n.cornerRadius, n.control, n.roundaboutRadius, n.islandRadius, n.bindWorld, n.bindNode, n.split,
                   n.trunk, n.banned, n.manualLinks, n.links, n.rules, n.phases, n.signalOffset, n.program)
        .out;
}

std::string bytesOf(const Road& r) {
    return Bytes()(r.id, r.a, r.b, r.ctrl, r.profile, r.lightsLeft, r.lightsRight, r.lightSpacing, r.lightModel, r.treesLeft,
                   r.treesRight, r.treeSpacing, r.treeModel, r.crosswalkA, r.crosswalkB, r.stopLineA, r.stopLineB, r.arrows,
                   r.offA, r.offB, r.bankMode, r.bank, r.bankMax)
        .out;
}

std::string bytesOf(const Decal& d) { return Bytes()(d.id, d.kind, d.road, d.s, d.t, d.rot, d.length, d.pos).out; }
std::string bytesOf(const Sign& s) { return Bytes()(s.id, s.road, s.s, s.lateral, s.facing, s.kind, s.value).out; }
std::string bytesOf(const Prop& p) { return Bytes()(p.id, p.model, p.pos, p.yaw, p.scale).out; }
std::string bytesOf(const Pier& p) { return Bytes()(p.id, p.road, p.s, p.lateral, p.width).out; }
std::string bytesOf(const Tunnel& t) { return Bytes()(t.id, t.road, t.s0, t.s1, t.diameter, t.automatic).out; }
std::string bytesOf(const Barrier& b) { return Bytes()(b.id, b.road, b.kind, b.s0, b.s1, b.line, b.shift).out; }
std::string bytesOf(const Area& a) { return Bytes()(a.id, a.road, a.kind, a.pts, a.height).out; }
