#include "document/json_fields.h"
#include "document/map_json.h"

namespace {

// Every stage holds a state for every group, so a short damaged file could ask for gigabytes of them.
constexpr size_t kMostSignalStates = 65536;

constexpr std::tuple kNode{
    Field{"id", &Node::id, Written::Required},
    Field{"cornerRadius", &Node::cornerRadius},
    Field{"roundaboutRadius", &Node::roundaboutRadius},
    Field{"islandRadius", &Node::islandRadius},
    Field{"bindWorld", &Node::bindWorld},
    Field{"bindNode", &Node::bindNode},
    Field{"split", &Node::split, Written::IfSet},
    Field{"signalOffset", &Node::signalOffset, Written::IfSet},
    Field{"manualLinks", &Node::manualLinks, Written::IfSet},
};

constexpr std::tuple kPhase{
    Field{"roads", &SignalPhase::roads},
    Field{"green", &SignalPhase::green},
    Field{"yellow", &SignalPhase::yellow},
    Field{"allRed", &SignalPhase::allRed},
};

constexpr std::tuple kProgram{
    Field{"enabled", &SignalProgram::enabled},
    Field{"offset", &SignalProgram::offset},
};

constexpr std::tuple kGroup{
    Field{"name", &SignalGroup::name},
    Field{"kind", &SignalGroup::kind},
    Field{"roads", &SignalGroup::roads},
    Field{"turns", &SignalGroup::turns},
};

constexpr std::tuple kDetector{
    Field{"name", &SignalDetector::name},     Field{"road", &SignalDetector::road},
    Field{"lane", &SignalDetector::lane},     Field{"distance", &SignalDetector::distance},
    Field{"length", &SignalDetector::length}, Field{"button", &SignalDetector::button},
};

constexpr std::tuple kStage{
    Field{"name", &SignalStage::name},           Field{"duration", &SignalStage::duration},
    Field{"actuated", &SignalStage::actuated},   Field{"minGreen", &SignalStage::minGreen},
    Field{"maxGreen", &SignalStage::maxGreen},   Field{"gap", &SignalStage::gap},
    Field{"detectors", &SignalStage::detectors},
};

json stageToJson(const SignalStage& stage) {
    json out = toObject<kStage>(stage);
    out["states"] = listToJson(stage.states, [](SignalState state) { return json(int(state)); });
    return out;
}

json programToJson(const SignalProgram& program) {
    json out = toObject<kProgram>(program);
    out["groups"] = listToJson(program.groups, toObject<kGroup, SignalGroup>);
    out["detectors"] = listToJson(program.detectors, toObject<kDetector, SignalDetector>);
    out["stages"] = listToJson(program.stages, stageToJson);
    return out;
}

SignalProgram programFromJson(const json& in) {
    SignalProgram program = fromObject<kProgram, SignalProgram>(in);
    listFromJson(member(in, "groups"), program.groups, fromObject<kGroup, SignalGroup>);
    for (SignalGroup& group : program.groups) group.turns &= 255;
    listFromJson(member(in, "detectors"), program.detectors, fromObject<kDetector, SignalDetector>);

    const json& stages = member(in, "stages");
    if (program.groups.size() * stages.size() > kMostSignalStates)
        throw std::length_error("a signal program has too many groups and stages");
    listFromJson(stages, program.stages, [&](const json& entry) {
        SignalStage stage = fromObject<kStage, SignalStage>(entry);
        listFromJson(member(entry, "states"), stage.states, toEnum<SignalState>);
        stage.states.resize(program.groups.size(), SignalState::Red);
        return stage;
    });
    return program;
}

JunctionControl controlFromJson(const json& in) {
    std::string name;
    if (const json* control = find(in, "control")) control->get_to(name);
    if (name.empty()) {  // how maps said it before there were other kinds of junction
        const json* lights = find(in, "trafficLights");
        return lights && lights->get<bool>() ? JunctionControl::Signals : JunctionControl::Priority;
    }
    for (int i = 0; i < kJunctionControlCount; ++i)
        if (name == junctionControlName(JunctionControl(i))) return JunctionControl(i);
    return JunctionControl::Priority;
}

json linkToJson(const Node::LaneLink& link) { return json::array({link.fromRoad, link.fromLane, link.toRoad, link.toLane}); }

Node::LaneLink linkFromJson(const json& in) {
    return {.fromRoad = toNumber<uint32_t>(in.at(0)),
            .toRoad = toNumber<uint32_t>(in.at(2)),
            .fromLane = toNumber<int>(in.at(1)),
            .toLane = toNumber<int>(in.at(3))};
}

}  // namespace

json nodeToJson(const Node& node) {
    json out{{"pos", worldPointToJson(node.pos)}, {"control", junctionControlName(node.control)}};
    writeFields(out, node, kNode);
    if (node.split) out["trunk"] = node.trunk;
    if (!node.banned.empty())
        out["banned"] = listToJson(node.banned, [](const auto& ban) { return json::array({ban.first, ban.second}); });
    if (!node.phases.empty()) out["phases"] = listToJson(node.phases, toObject<kPhase, SignalPhase>);
    if (node.program.enabled || !node.program.stages.empty()) out["program"] = programToJson(node.program);
    if (node.manualLinks) out["links"] = listToJson(node.links, linkToJson);
    if (!node.rules.empty())
        out["rules"] = listToJson(node.rules, [](const auto& rule) { return json::array({rule.first, int(rule.second)}); });
    return out;
}

Node nodeFromJson(const json& in) {
    Node node = fromObject<kNode, Node>(in);
    node.pos = toWorldPoint(member(in, "pos"));
    node.control = controlFromJson(in);
    if (const json* trunk = find(in, "trunk")) node.trunk = toNumber<uint32_t>(*trunk);
    listFromJson(member(in, "banned"), node.banned,
                 [](const json& ban) { return std::pair(toNumber<uint32_t>(ban.at(0)), toNumber<uint32_t>(ban.at(1))); });
    listFromJson(member(in, "phases"), node.phases, fromObject<kPhase, SignalPhase>);
    if (const json* program = find(in, "program")) node.program = programFromJson(*program);
    listFromJson(member(in, "links"), node.links, linkFromJson);
    listFromJson(member(in, "rules"), node.rules,
                 [](const json& rule) { return std::pair(toNumber<uint32_t>(rule.at(0)), toEnum<Node::Rule>(rule.at(1))); });
    return node;
}
