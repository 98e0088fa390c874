#pragma once
// Routes over the map. The router and the plans are made anew when the map has changed.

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
    std::vector<RoutePlan> routePlans;  // one per route
    std::string routePlansKey;
    int selectedRoute = -1, selectedWaypoint = -1;
    bool routeHover = false;
    ScenarioPoint routeHoverPoint;
    int routeHoverWaypoint = -1;
};

const LaneRouter& laneRouter(Editor& editor);
const RoutePlan& routePlan(Editor& editor, int route);
std::vector<glm::vec3> routeLine(Editor& editor, const RoutePlan& plan, int fromLeg, float maxLength, float fromS);
void uiRoutesPanel(Editor& editor);
