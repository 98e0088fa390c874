#include "support/osc_document.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <regex>
#include <set>
#include <sstream>

namespace {

namespace fs = std::filesystem;

// The elements that the program writes, by the standard's schema. Attributes ending in "?" may be left out. The content is a
// regular expression over the names of the children, each followed by a blank.
struct Rule {
    const char *name, *attributes, *content;
};
constexpr const char *kNothing = "", *kPlace = "(LanePosition|WorldPosition) ", *kGroups = "(ConditionGroup )*";
constexpr Rule kRules[] = {
    {"OpenSCENARIO", "",
     "FileHeader ((ParameterDeclarations )?CatalogLocations RoadNetwork Entities Storyboard |Catalog |ParameterValueDistribution "
     ")"},
    {"FileHeader", "revMajor revMinor date description author", kNothing},
    {"ParameterDeclarations", "", "(ParameterDeclaration )*"},
    {"ParameterDeclaration", "name parameterType value", kNothing},
    {"CatalogLocations", "", "VehicleCatalog PedestrianCatalog MiscObjectCatalog "},
    {"VehicleCatalog", "", "Directory "},
    {"PedestrianCatalog", "", "Directory "},
    {"MiscObjectCatalog", "", "Directory "},
    {"Directory", "path", kNothing},
    {"RoadNetwork", "", "LogicFile (TrafficSignals )?"},
    {"LogicFile", "filepath", kNothing},
    {"TrafficSignals", "", "(TrafficSignalController )*"},
    {"TrafficSignalController", "name delay?", "(Phase )*"},
    {"Phase", "name duration", "(TrafficSignalState )*"},
    {"TrafficSignalState", "trafficSignalId state", kNothing},
    {"Entities", "", "(ScenarioObject )*"},
    {"ScenarioObject", "name", "CatalogReference "},
    {"CatalogReference", "catalogName entryName", kNothing},
    {"Storyboard", "", "Init (Story )+StopTrigger "},
    {"Init", "", "Actions "},
    {"Actions", "", "(GlobalAction )*(Private )*"},
    {"Private", "entityRef", "(PrivateAction )+"},
    {"GlobalAction", "", "(EnvironmentAction|InfrastructureAction|TrafficAction) "},
    {"PrivateAction", "",
     "(LongitudinalAction|LateralAction|VisibilityAction|SynchronizeAction|ControllerAction|TeleportAction|RoutingAction) "},
    {"TrafficAction", "trafficName?", "TrafficSwarmAction "},
    {"TrafficSwarmAction", "semiMajorAxis semiMinorAxis innerRadius offset numberOfVehicles velocity?",
     "CentralObject TrafficDefinition "},
    {"CentralObject", "entityRef", kNothing},
    {"TrafficDefinition", "name", "VehicleCategoryDistribution ControllerDistribution "},
    {"VehicleCategoryDistribution", "", "(VehicleCategoryDistributionEntry )+"},
    {"VehicleCategoryDistributionEntry", "category weight", kNothing},
    {"ControllerDistribution", "", "(ControllerDistributionEntry )+"},
    {"ControllerDistributionEntry", "weight", "Controller "},
    {"Controller", "name", "ParameterDeclarations Properties "},
    {"Properties", "", "(Property )*"},
    {"Property", "name value", kNothing},
    {"EnvironmentAction", "", "Environment "},
    {"Environment", "name", "TimeOfDay Weather RoadCondition "},
    {"TimeOfDay", "animation dateTime", kNothing},
    {"Weather", "atmosphericPressure? temperature? fractionalCloudCover?", "Sun Fog Precipitation Wind "},
    {"Sun", "azimuth elevation intensity? illuminance?", kNothing},
    {"Fog", "visualRange", kNothing},
    {"Precipitation", "precipitationType precipitationIntensity", kNothing},
    {"Wind", "direction speed", kNothing},
    {"RoadCondition", "frictionScaleFactor wetness?", kNothing},
    {"TeleportAction", "", "Position "},
    {"Position", "", kPlace},
    {"LanePosition", "roadId laneId offset? s", "(Orientation )?"},
    {"WorldPosition", "x y z? h? p? r?", kNothing},
    {"Orientation", "type? h? p? r?", kNothing},
    {"LongitudinalAction", "", "(SpeedAction|LongitudinalDistanceAction) "},
    {"SpeedAction", "", "SpeedActionDynamics SpeedActionTarget "},
    {"SpeedActionDynamics", "dynamicsShape value dynamicsDimension", kNothing},
    {"SpeedActionTarget", "", "AbsoluteTargetSpeed "},
    {"AbsoluteTargetSpeed", "value", kNothing},
    {"LongitudinalDistanceAction", "entityRef distance? timeGap? freespace continuous coordinateSystem? displacement?",
     "(DynamicConstraints )?"},
    {"DynamicConstraints", "maxAcceleration? maxDeceleration? maxSpeed?", kNothing},
    {"LateralAction", "", "(LaneChangeAction|LaneOffsetAction) "},
    {"LaneChangeAction", "", "LaneChangeActionDynamics LaneChangeTarget "},
    {"LaneChangeActionDynamics", "dynamicsShape value dynamicsDimension", kNothing},
    {"LaneChangeTarget", "", "(RelativeTargetLane|AbsoluteTargetLane) "},
    {"RelativeTargetLane", "entityRef value", kNothing},
    {"AbsoluteTargetLane", "value", kNothing},
    {"LaneOffsetAction", "continuous", "LaneOffsetActionDynamics LaneOffsetTarget "},
    {"LaneOffsetActionDynamics", "maxLateralAcc? dynamicsShape", kNothing},
    {"LaneOffsetTarget", "", "AbsoluteTargetLaneOffset "},
    {"AbsoluteTargetLaneOffset", "value", kNothing},
    {"VisibilityAction", "graphics traffic sensors", kNothing},
    {"SynchronizeAction", "masterEntityRef", "TargetPositionMaster TargetPosition (FinalSpeed )?"},
    {"TargetPositionMaster", "", kPlace},
    {"TargetPosition", "", kPlace},
    {"FinalSpeed", "", "AbsoluteSpeed "},
    {"AbsoluteSpeed", "value", kNothing},
    {"ControllerAction", "", "AssignControllerAction "},
    {"AssignControllerAction", "activateLateral? activateLongitudinal?", "Controller "},
    {"RoutingAction", "", "(AssignRouteAction|FollowTrajectoryAction) "},
    {"AssignRouteAction", "", "Route "},
    {"Route", "name closed", "(ParameterDeclarations )?(Waypoint ){2,}"},
    {"Waypoint", "routeStrategy", "Position "},
    {"FollowTrajectoryAction", "", "TrajectoryRef TimeReference TrajectoryFollowingMode "},
    {"TrajectoryRef", "", "Trajectory "},
    {"Trajectory", "name closed", "(ParameterDeclarations )?Shape "},
    {"Shape", "", "Polyline "},
    {"Polyline", "", "(Vertex ){2,}"},
    {"Vertex", "", "Position "},
    {"TimeReference", "", "None "},
    {"None", "", kNothing},
    {"TrajectoryFollowingMode", "followingMode", kNothing},
    {"InfrastructureAction", "", "TrafficSignalAction "},
    {"TrafficSignalAction", "", "(TrafficSignalControllerAction|TrafficSignalStateAction) "},
    {"TrafficSignalControllerAction", "trafficSignalControllerRef phase", kNothing},
    {"TrafficSignalStateAction", "name state", kNothing},
    {"Story", "name", "(ParameterDeclarations )?(Act )+"},
    {"Act", "name", "(ManeuverGroup )+StartTrigger "},
    {"ManeuverGroup", "name maximumExecutionCount", "Actors (Maneuver )*"},
    {"Actors", "selectTriggeringEntities", "(EntityRef )*"},
    {"EntityRef", "entityRef", kNothing},
    {"Maneuver", "name", "(Event )+"},
    {"Event", "name priority maximumExecutionCount?", "(Action )+StartTrigger "},
    {"Action", "name", "(GlobalAction|PrivateAction) "},
    {"StartTrigger", "", kGroups},
    {"StopTrigger", "", kGroups},
    {"ConditionGroup", "", "(Condition )+"},
    {"Condition", "name delay conditionEdge", "(ByEntityCondition|ByValueCondition) "},
    {"ByValueCondition", "", "(SimulationTimeCondition|TrafficSignalCondition|StoryboardElementStateCondition) "},
    {"SimulationTimeCondition", "value rule", kNothing},
    {"TrafficSignalCondition", "name state", kNothing},
    {"StoryboardElementStateCondition", "storyboardElementType storyboardElementRef state", kNothing},
    {"ByEntityCondition", "", "TriggeringEntities EntityCondition "},
    {"TriggeringEntities", "triggeringEntitiesRule", "(EntityRef )+"},
    {"EntityCondition", "",
     "(RelativeDistance|TraveledDistance|TimeToCollision|TimeHeadway|RelativeSpeed|Speed|Distance|Collision|StandStill|Offroad)"
     "Condition "},
    {"RelativeDistanceCondition", "entityRef relativeDistanceType value freespace rule coordinateSystem?", kNothing},
    {"TraveledDistanceCondition", "value", kNothing},
    {"TimeToCollisionCondition", "value freespace rule relativeDistanceType? coordinateSystem?",
     "TimeToCollisionConditionTarget "},
    {"TimeToCollisionConditionTarget", "", "EntityRef "},
    {"TimeHeadwayCondition", "entityRef value freespace rule coordinateSystem? relativeDistanceType?", kNothing},
    {"RelativeSpeedCondition", "entityRef value rule", kNothing},
    {"SpeedCondition", "value rule", kNothing},
    {"DistanceCondition", "value freespace rule relativeDistanceType? coordinateSystem?", "Position "},
    {"CollisionCondition", "", "(EntityRef|ByType) "},
    {"ByType", "type", kNothing},
    {"StandStillCondition", "duration", kNothing},
    {"OffroadCondition", "duration", kNothing},
    {"Catalog", "name", "(Vehicle |Pedestrian |MiscObject )*"},
    {"Vehicle", "name vehicleCategory", "ParameterDeclarations BoundingBox Performance Axles Properties "},
    {"Pedestrian", "name mass pedestrianCategory model3d?", "ParameterDeclarations BoundingBox Properties "},
    {"MiscObject", "name mass miscObjectCategory", "ParameterDeclarations BoundingBox Properties "},
    {"BoundingBox", "", "Center Dimensions "},
    {"Center", "x y z", kNothing},
    {"Dimensions", "width length height", kNothing},
    {"Performance", "maxSpeed maxAcceleration maxDeceleration", kNothing},
    {"Axles", "", "FrontAxle RearAxle "},
    {"FrontAxle", "maxSteering wheelDiameter trackWidth positionX positionZ", kNothing},
    {"RearAxle", "maxSteering wheelDiameter trackWidth positionX positionZ", kNothing},
    {"ParameterValueDistribution", "", "ScenarioFile (Deterministic|Stochastic) "},
    {"ScenarioFile", "filepath", kNothing},
    {"Deterministic", "", "(DeterministicSingleParameterDistribution )*"},
    {"DeterministicSingleParameterDistribution", "parameterName", "(DistributionSet|DistributionRange) "},
    {"DistributionSet", "", "(Element )+"},
    {"DistributionRange", "stepWidth", "Range "},
    {"Range", "lowerLimit upperLimit", kNothing},
    {"Element", "value weight?", kNothing},
    {"Stochastic", "numberOfTestRuns randomSeed?", "(StochasticDistribution )+"},
    {"StochasticDistribution", "parameterName", "(ProbabilityDistributionSet|UniformDistribution) "},
    {"ProbabilityDistributionSet", "", "(Element )+"},
    {"UniformDistribution", "", "Range "},
};

struct Check : pugi::xml_tree_walker {
    std::ostringstream faults;

    bool for_each(pugi::xml_node& node) override {
        const std::string name = node.name();
        const auto rule = std::find_if(std::begin(kRules), std::end(kRules), [&](const Rule& r) { return name == r.name; });
        if (rule == std::end(kRules)) return faults << "unknown element " << name << "\n", true;
        std::string children;
        for (const pugi::xml_node& child : node.children()) children += child.name() + std::string(" ");
        if (!std::regex_match(children, std::regex(rule->content))) faults << name << " holds " << children << "\n";

        std::set<std::string> known;
        std::istringstream attributes(rule->attributes);
        for (std::string attribute; attributes >> attribute;) {
            const bool optional = attribute.back() == '?';
            if (optional) attribute.pop_back();
            known.insert(attribute);
            if (!optional && !node.attribute(attribute.c_str())) faults << name << " lacks " << attribute << "\n";
        }
        for (const pugi::xml_attribute& attribute : node.attributes()) {
            if (!known.count(attribute.name())) faults << name << " has " << attribute.name() << "\n";
            readParameters(attribute.value());
        }
        return true;
    }

    void readParameters(const std::string& value) {
        static const std::regex reference("\\$([A-Za-z_]\\w*)");
        for (std::sregex_iterator it(value.begin(), value.end(), reference), end; it != end; ++it) parameters.insert((*it)[1]);
    }

    std::set<std::string> parameters;
};

std::vector<std::string> attributeValues(const pugi::xml_node& root, const std::string& query) {
    std::vector<std::string> found;
    for (const pugi::xpath_node& node : root.select_nodes(query.c_str())) found.push_back(node.attribute().value());
    return found;
}

using Names = std::set<std::string>;

Names namesOf(const pugi::xml_node& root, const std::string& query) {
    const std::vector<std::string> values = attributeValues(root, query);
    return {values.begin(), values.end()};
}

void expectKnown(const char* what, const Names& used, const Names& known, std::ostream& faults) {
    for (const std::string& name : used)
        if (!known.count(name)) faults << "no " << what << " called \"" << name << "\"\n";
}

Names catalogueEntries(const fs::path& folder, const std::string& query, const pugi::xml_document& xml) {
    Names entries;
    for (const pugi::xpath_node& node : xml.select_nodes("//ScenarioObject/CatalogReference")) {
        const std::string catalogue = node.node().attribute("catalogName").value();
        const std::string path = attributeValues(xml, "//CatalogLocations/" + catalogue + "/Directory/@path").at(0);
        const OscDocument file((folder / path / (catalogue + ".xosc")).string());
        for (const std::string& name : file.values(query)) entries.insert(name);
    }
    return entries;
}

void checkReferences(const fs::path& folder, const pugi::xml_document& xml, const Names& parameters, std::ostream& faults) {
    pugi::xml_document roads;
    const std::string roadFile = attributeValues(xml, "//LogicFile/@filepath").at(0);
    if (!roads.load_file((folder / roadFile).c_str())) faults << "cannot read " << roadFile << "\n";

    Names lanes, lanesUsed;
    for (const pugi::xpath_node& lane : roads.select_nodes("//road/lanes/laneSection/*/lane")) {
        const pugi::xml_node road = lane.node().parent().parent().parent().parent();
        lanes.insert(road.attribute("id").value() + std::string("/") + lane.node().attribute("id").value());
    }
    for (const pugi::xpath_node& at : xml.select_nodes("//LanePosition"))
        lanesUsed.insert(at.node().attribute("roadId").value() + std::string("/") + at.node().attribute("laneId").value());
    expectKnown("lane", lanesUsed, lanes, faults);

    const Names signals = namesOf(roads, "//signal/@id");
    expectKnown("signal", namesOf(xml, "//TrafficSignalState/@trafficSignalId"), signals, faults);
    expectKnown("signal", namesOf(xml, "//TrafficSignalStateAction/@name | //TrafficSignalCondition/@name"), signals, faults);
    expectKnown("controller", namesOf(xml, "//@trafficSignalControllerRef"), namesOf(xml, "//TrafficSignalController/@name"),
                faults);
    expectKnown("phase", namesOf(xml, "//TrafficSignalControllerAction/@phase"), namesOf(xml, "//Phase/@name"), faults);
    expectKnown("entity", namesOf(xml, "//@entityRef | //@masterEntityRef"), namesOf(xml, "//ScenarioObject/@name"), faults);
    expectKnown("event", namesOf(xml, "//@storyboardElementRef"), namesOf(xml, "//Event/@name"), faults);
    expectKnown("parameter", parameters, namesOf(xml, "//ParameterDeclaration/@name"), faults);
    expectKnown("entry", namesOf(xml, "//@entryName"), catalogueEntries(folder, "//Catalog/*/@name", xml), faults);
}

}  // namespace

OscDocument::OscDocument(const std::string& path) : path(path) { EXPECT_TRUE(xml.load_file(path.c_str())) << path; }

std::vector<std::string> OscDocument::values(const std::string& query) const { return attributeValues(xml, query); }

std::string OscDocument::value(const std::string& query) const {
    const std::vector<std::string> found = values(query);
    return found.empty() ? "-" : found.front();
}

std::string OscDocument::faults() const {
    Check check;
    pugi::xml_node root = xml.document_element();
    check.for_each(root);
    root.traverse(check);
    if (root.child("RoadNetwork")) checkReferences(fs::path(path).parent_path(), xml, check.parameters, check.faults);
    return check.faults.str();
}
