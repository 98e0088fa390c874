// Signs, traffic lights, and the paint that OpenDRIVE counts among them.

#include <algorithm>
#include <cmath>

#include "formats/opendrive/odr_paint.h"
#include "formats/opendrive/odr_vocabulary.h"
#include "formats/opendrive/odr_writer.h"
#include "geometry/approach_rule.h"
#include "geometry/light_place.h"
#include "geometry/traffic_lights.h"
#include "model/country.h"
#include "model/sign_catalogue.h"
#include "scenario/signal_steps.h"
#include "topology/movements.h"

namespace odr {
namespace {

// Numbers of the German sign catalogue, but for the lights, which are OpenDRIVE's own.
constexpr const char* kGiveWay = "205";
constexpr const char* kStop = "206";
constexpr const char* kRoundabout = "215";
constexpr const char* kArrow = "297";
constexpr const char* kPriorityHere = "301";
constexpr const char* kPriorityRoad = "306";
constexpr const char* kTrafficLight = "1000001";
constexpr const char* kPedestrianLight = "1000002";

// --- Along the road -------------------------------------------------------------------------------------------------

void nameArrow(uint8_t turns, Signal& signal) {
    constexpr struct {
        Turn turn;
        const char *name, *letter;
    } kTurns[] = {{kTurnLeft, " left", "L"}, {kTurnStraight, " straight", "S"}, {kTurnRight, " right", "R"}};
    signal.name = "Arrow";
    signal.type = kArrow;
    // The table sets the order, whatever the bits: left and right together give "Arrow left right"
    // and the text "LR". Without turns the text stays empty, and writeSignal leaves it out.
    for (const auto& entry : kTurns) {
        if (!(turns & entry.turn)) continue;
        signal.name += entry.name;
        signal.text += entry.letter;
    }
}

Signal paintedSignal(const Paint& paint) {
    Signal signal;
    signal.s = paint.s;
    signal.t = paint.t;
    signal.orientation = paint.orientation;
    // Paint lies flat on the road, so it has neither height nor a distance from the surface.
    signal.zOffset = signal.height = 0;
    signal.width = paint.width;
    // Lane 0 means that the paint belongs to no single lane; the list then stays empty.
    if (paint.lane) signal.lanes = {paint.lane};
    switch (static_cast<MarkKind>(paint.tag->kind)) {
        case MarkKind::StopLine:
            signal.name = "Stop line";
            signal.type = kStopLineSignal;
            break;
        case MarkKind::YieldLine:
            signal.name = "Give-way line";
            signal.type = kGiveWayLineSignal;
            break;
        // Stands for arrows, the one other kind that addRoadSignals asks for.
        default:
            nameArrow(paint.tag->turns, signal);
    }
    return signal;
}

Signal signalOf(const Sign& sign, const SignDef& def, const Source& source, const ORoad& road) {
    Signal signal;
    signal.name = def.label;
    signal.type = def.type;
    signal.subtype = def.subtype;
    signal.s = road.sOf(sign.s);
    // The map counts sideways to the right, OpenDRIVE's t to the left.
    signal.t = -sign.lateral;
    signal.orientation = sign.facing > 0 ? "+" : "-";
    if (def.hasValue) {
        signal.value = sign.value;
        signal.unit = speedUnit(countryProfile(source.map.country));
    }
    // As large and as high as the map draws them.
    const bool light = def.faceShape == SignFace::TrafficLight;
    const float height = light ? 1.1f : 0.8f, middle = light ? 2.6f : 2.15f;
    signal.height = height;
    // The offset is that of the lower edge, above the road surface at this very place: 2.15 - 0.4
    // = 1.75 m for a sign and 2.6 - 0.55 = 2.05 m for a light.
    signal.zOffset = source.road.profile.heightAt(sign.s, sign.lateral) + middle - height / 2;
    signal.width = light ? 0.35 : 0.8;
    signal.dynamic = light;
    return signal;
}

// --- At junctions ---------------------------------------------------------------------------------------------------

// Where signs and lights stand at the end of an approach.
struct Roadside {
    // Holds references to the run and a road, so it must not outlive them; it is made afresh for
    // each use.
    const Run& run;
    const ORoad& road;
    bool atStart;

    // Who arrives at the end of a road drives with growing s, hence "+"; who arrives at its start
    // drives against it, hence "-". Leaving turns both round.
    const char* facing(bool arriving) const { return arriving == atStart ? "-" : "+"; }

    // Beside the lanes that arrive, or across the road from there.
    Signal beside(bool arriving, const std::string& name, const char* type) const {
        // Seen from the junction, lanes that arrive are on the left where traffic keeps right, so
        // drivesLeft false and arriving true give false. That is the drivers' own right.
        const bool onRight = countryProfile(run.map.country).drivesLeft == arriving;  // of who looks out of the junction
        const LightPlace place = lightPlace(*run.map.road(road.mapRoad), *run.cache.road(road.mapRoad), atStart, onRight);
        Signal signal;
        signal.s = road.sOf(place.s);
        signal.t = -place.lateral;
        // Added to the default offset of a Signal, which a sign keeps and makeLight takes out
        // again.
        signal.zOffset += place.height;
        signal.orientation = facing(arriving);
        signal.name = name;
        signal.type = type;
        return signal;
    }
};

Signal makeLight(Signal signal, double zOffset, double height) {
    signal.dynamic = true;
    // Swaps the default offset for the given one but keeps the height of the place: 0.2 m there
    // and 2.5 m here make 2.7 m. It therefore needs a signal that still has the default in it, as
    // beside returns it.
    signal.zOffset += zOffset - Signal().zOffset;
    signal.height = height;
    signal.width = 0.3;
    return signal;
}

int putUp(Run& run, const EndRef& end, Signal signal) {
    // Numbers come from one counter for the whole run. Signals from addRoadSignals do not pass
    // here and have id 0 until putUpOnce matches them.
    signal.id = run.nextSignal++;
    run.road(end).signals.push_back(std::move(signal));
    return run.road(end).signals.back().id;
}

// Whether both tell the same, or who goes first: an approach has one sign for that.
bool sameSubject(const std::string& a, const std::string& b) {
    const auto ranks = [](const std::string& type) {
        return type == kGiveWay || type == kStop || type == kPriorityHere || type == kPriorityRoad;
    };
    // The four signs of priority replace each other, so a stop sign from the map keeps an
    // automatic give-way sign away. Other types must be equal.
    return a == b || (ranks(a) && ranks(b));
}

bool sameApproach(const Signal& a, const Signal& b) {
    constexpr double kNear = 25;  // m along the road
    // Both must also face the same traffic: s 180 and 200 match, 170 and 200 do not.
    return sameSubject(a.type, b.type) && a.orientation == b.orientation && std::abs(a.s - b.s) <= kNear;
}

// A sign that the map itself has at this approach, imported or placed by hand, stands for the automatic one.
int putUpOnce(Run& run, const EndRef& end, Signal signal) {
    for (Signal& own : run.road(end).signals) {
        if (!sameApproach(own, signal)) continue;
        // The map's sign gets its number at the first match and keeps it, so later calls return
        // the same id, and the new signal is dropped.
        if (!own.id) own.id = run.nextSignal++;
        return own.id;
    }
    return putUp(run, end, std::move(signal));
}

void addPlainSignal(Run& run, const JunctionSite& site, const EndRef& end, JunctionHeads& heads) {
    const ORoad& road = run.road(end);
    if (lanesInto(road, end.atStart).empty()) return;
    const Roadside roadside{run, road, end.atStart};
    if (site.node.control == JunctionControl::Signals) {
        if (!hasTrafficLight(run.map, run.cache, site.node, road.mapRoad)) return;
        const Signal light = makeLight(roadside.beside(true, "Traffic light", kTrafficLight), 2.5, 0.9);
        // The id may be that of a light the map already had; either way it stands for this road
        // and in the list of all.
        const int id = heads.main[road.mapRoad] = putUpOnce(run, end, light);
        heads.all.push_back(id);
        return;
    }
    const Node::Rule rule = approachRule(run.map, run.cache, site.node.id, road.mapRoad);
    if (rule == Node::Rule::Stop) putUpOnce(run, end, roadside.beside(true, "Stop", kStop));
    if (rule == Node::Rule::GiveWay) putUpOnce(run, end, roadside.beside(true, "Give way", kGiveWay));
}

// The lanes that a vehicle light with turns of its own applies to; empty when it applies to all.
std::vector<int> releasedLanes(const Run& run, const JunctionSite& site, const ORoad& road, int turns) {
    std::vector<int> released;
    // No turns of its own means a light for the whole approach.
    if (!turns) return released;
    for (const RoadEnd& end : roadEnds(run.map, run.cache, site.node.id)) {
        if (end.road != road.mapRoad) continue;
        for (const int lane : end.inLanes)
            if (laneTurns(run.map, run.cache, site.node.id, end.road, lane) & turns) released.push_back(road.laneIds[lane]);
        // If every arriving lane is released, the list is emptied, as that means all: 3 of 3 lanes
        // give none, 2 of 3 give those two ids.
        if (released.size() == end.inLanes.size()) released.clear();
    }
    return released;
}

// The lights of one group of the signal program at one road end.
std::vector<Signal> groupLights(const Run& run, const JunctionSite& site, const EndRef& end, const SignalGroup& group) {
    const ORoad& road = run.road(end);
    const Roadside roadside{run, road, end.atStart};
    const std::string suffix = group.name.empty() ? "" : " (" + group.name + ")";
    // Handled before the check for arriving lanes, so a road that only leads away from the
    // junction has these too: one on each side, facing opposite ways.
    if (group.kind == SignalGroup::Kind::Pedestrians) {
        const auto light = [&](bool arriving) {
            return makeLight(roadside.beside(arriving, "Pedestrian light" + suffix, kPedestrianLight), 1.6, 0.6);
        };
        return {light(true), light(false)};
    }

    if (lanesInto(road, end.atStart).empty()) return {};
    const bool vehicles = group.kind == SignalGroup::Kind::Vehicles;
    const std::string name = (vehicles ? "Traffic light" : "Bicycle light") + suffix;
    Signal light = makeLight(roadside.beside(true, name, kTrafficLight), vehicles ? 2.5 : 1.8, 0.9);
    // The name and the lower place tell a bicycle light apart; its type is the same, and it gets
    // no list of lanes.
    if (vehicles) light.lanes = releasedLanes(run, site, road, group.turns);
    return {light};
}

// An approach can have a light for each of several groups: they replace the map's own, which have no number yet.
void removeOwnLights(Run& run, const JunctionSite& site) {
    for (const SignalGroup& group : site.node.program.groups)
        for (const uint32_t id : group.roads) {
            const EndRef* end = endOf(run, site.ends, id);
            if (!end || group.kind != SignalGroup::Kind::Vehicles || lanesInto(run.road(*end), end->atStart).empty()) continue;
            // Made for the comparison only: sameApproach looks at type, orientation and s, so the
            // name can stay empty.
            const Signal light = Roadside{run, run.road(*end), end->atStart}.beside(true, "", kTrafficLight);
            std::erase_if(run.road(*end).signals, [&](const Signal& own) { return !own.id && sameApproach(own, light); });
        }
}

JunctionHeads addProgramHeads(Run& run, const JunctionSite& site) {
    // Must come before the first putUp, so that only the map's lights are there to be compared.
    removeOwnLights(run, site);
    JunctionHeads heads;
    const std::map<uint32_t, int> shown = approachGroups(run.map, run.cache, site.node);
    for (const SignalGroup& group : site.node.program.groups) {
        // Equals the group's place in the program, because every group adds an entry below, even
        // one without lights. The comparison with shown depends on that.
        const int index = int(heads.groups.size());
        // A reference into heads.groups, good until the next round appends another entry.
        std::vector<int>& ids = heads.groups.emplace_back();
        for (const uint32_t id : group.roads) {
            const EndRef* end = endOf(run, site.ends, id);
            if (!end) continue;
            const std::vector<Signal> lights = groupLights(run, site, *end, group);
            // Uses putUp, not putUpOnce: lights of several groups at one approach share type,
            // direction and place, and would be merged into one.
            for (const Signal& light : lights) ids.push_back(putUp(run, *end, light));
            const auto main = shown.find(id);
            // Several groups can serve a road, but only the one that approachGroups names sets its
            // main light.
            if (main != shown.end() && main->second == index && !lights.empty()) heads.main[id] = ids.back();
        }
        heads.all.insert(heads.all.end(), ids.begin(), ids.end());
    }
    return heads;
}

}  // namespace

void addRoadSignals(const Source& source, ORoad& road) {
    for (const Paint& paint : paintOn(source, road, {MarkKind::StopLine, MarkKind::YieldLine, MarkKind::Arrow}))
        road.signals.push_back(paintedSignal(paint));
    // The first entries up to this count are paint, so paint has to be added before the signs.
    road.painted = road.signals.size();

    const std::vector<SignDef>& catalogue = signCatalogue();
    // A sign whose kind is negative or beyond the catalogue is left out, as there is no entry to
    // describe it.
    for (const Sign* sign : source.items.signs)
        if (sign->kind >= 0 && size_t(sign->kind) < catalogue.size())
            road.signals.push_back(signalOf(*sign, catalogue[sign->kind], source, road));
}

JunctionHeads addJunctionSignals(Run& run, const JunctionSite& site) {
    // A running program places lights for each of its groups; otherwise each approach gets at most
    // one light or sign of priority.
    if (runsProgram(site.node)) return addProgramHeads(run, site);
    JunctionHeads heads;
    for (const EndRef& end : site.ends) addPlainSignal(run, site, end, heads);
    return heads;
}

void addRoundaboutSigns(Run& run, const EndRef& end) {
    constexpr double kBelow = 0.8;  // m
    Signal sign = Roadside{run, run.road(end), end.atStart}.beside(true, "Give way", kGiveWay);
    // Passes a copy, since the sign is changed below and used again. The two are checked apart: a
    // stop sign from the map replaces the give-way sign, but the roundabout sign still goes up,
    // 0.8 m lower.
    putUpOnce(run, end, sign);
    sign.name = "Roundabout";
    sign.type = kRoundabout;
    sign.zOffset -= kBelow;
    putUpOnce(run, end, std::move(sign));
}

}  // namespace odr
