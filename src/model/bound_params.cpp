#include "model/bound_params.h"

#include <cstdio>
#include <optional>
#include <string_view>
#include <utility>

namespace {

template <class Place>
BoundPlace placeOn(const Place& place, bool station) {
    return {place.road, place.lane, station};
}

// Nothing for numbers that are no places, as speeds.
std::optional<BoundPlace> boundPlace(const Scenario& scenario, const std::string& field) {
    size_t i = 0;
    char name[20] = "";
    if (std::sscanf(field.c_str(), "actor.%zu.%19s", &i, name) == 2 && i < scenario.actors.size()) {
        const bool station = name == std::string_view("s");
        if (station || name == std::string_view("lateral")) return placeOn(scenario.actors[i], station);
    }
    if (std::sscanf(field.c_str(), "event.%zu.%19s", &i, name) != 2 || i >= scenario.events.size()) return {};
    const ScenarioEvent& event = scenario.events[i];
    const std::string_view of = name;
    if (of == "syncat.s" || of == "syncat.lateral") return placeOn(event.syncAt, of == "syncat.s");
    if (of == "masterat.s") return placeOn(event.masterAt, true);
    if (of != "offset" || event.actor < 0 || event.actor >= int(scenario.actors.size())) return {};
    return placeOn(scenario.actors[event.actor], false);
}

void move(ScenarioParam& param, const NumberMove& by) {
    const auto moved = [&](float value) { return by.factor * value + by.added; };
    param.value = moved(param.value);
    param.lo = moved(param.lo);
    param.hi = moved(param.hi);
    if (by.factor < 0) std::swap(param.lo, param.hi);
    for (float& value : param.list) value = moved(value);
}

}  // namespace

void moveParams(Scenario& scenario, const std::function<NumberMove(const BoundPlace&)>& moveOf) {
    for (int i = 0; i < int(scenario.params.size()); ++i) {
        std::optional<NumberMove> all;
        bool alike = true;
        for (const ScenarioBinding& binding : scenario.bindings) {
            if (binding.param != i) continue;
            const std::optional<BoundPlace> place = boundPlace(scenario, binding.field);
            const NumberMove one = place ? moveOf(*place) : NumberMove();
            alike &= !all || *all == one;
            all = one;
        }
        if (all && alike) move(scenario.params[i], *all);
    }
}
