#pragma once
// Routes over the map. The router and the plans are made again when the map has changed.

#include <glm/vec3.hpp>
#include <memory>
#include <string>
#include <vector>

#include "model/scenario.h"
#include "topology/lane_router.h"

class Editor;

struct Routes {
    std::unique_ptr<LaneRouter> router;
    int routerRevision = -1;
    std::vector<RoutePlan> plans;  // one per route
    std::string plansKey;
    int selected = -1, selectedWaypoint = -1;
    bool hover = false;
    ScenarioPoint hoverPoint;
    int hoverWaypoint = -1;
};

const LaneRouter& laneRouter(Editor& editor);
const RoutePlan& routePlan(Editor& editor, int route);
std::vector<glm::vec3> routeLine(Editor& editor, const RoutePlan& plan, int fromLeg, float maxLength, float fromS);
void uiRoutesPanel(Editor& editor);
