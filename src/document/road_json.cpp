#include "document/json_fields.h"
#include "document/map_json.h"

namespace {

constexpr std::tuple kRoad{
    Field{"id", &Road::id, Written::Required},  Field{"a", &Road::a, Written::Required},
    Field{"b", &Road::b, Written::Required},    Field{"lightsLeft", &Road::lightsLeft},
    Field{"lightsRight", &Road::lightsRight},   Field{"lightSpacing", &Road::lightSpacing},
    Field{"lightModel", &Road::lightModel},     Field{"treesLeft", &Road::treesLeft},
    Field{"treesRight", &Road::treesRight},     Field{"treeSpacing", &Road::treeSpacing},
    Field{"treeModel", &Road::treeModel},       Field{"crosswalkA", &Road::crosswalkA},
    Field{"crosswalkB", &Road::crosswalkB},     Field{"stopLineA", &Road::stopLineA},
    Field{"stopLineB", &Road::stopLineB},       Field{"arrows", &Road::arrows},
    Field{"offA", &Road::offA, Written::IfSet}, Field{"offB", &Road::offB, Written::IfSet},
};

constexpr std::tuple kBanking{
    Field{"bankMode", &Road::bankMode},
    Field{"bank", &Road::bank},
    Field{"bankMax", &Road::bankMax},
};

}  // namespace

json roadToJson(const Road& road) {
    json out{{"profile", profileToJson(road.profile)}, {"ctrl", listToJson(road.ctrl, worldPointToJson)}};
    writeFields(out, road, kRoad);
    if (road.bankMode != Road::Bank::Level) writeFields(out, road, kBanking);
    return out;
}

Road roadFromJson(const json& in) {
    Road road;
    readFields(in, road, kRoad);
    readFields(in, road, kBanking);
    road.profile = profileFromJson(member(in, "profile"));
    listFromJson(member(in, "ctrl"), road.ctrl, toWorldPoint);
    return road;
}
