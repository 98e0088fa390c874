#pragma once
// What the recipes of the ready-made scenarios are written with.
//
// A recipe gets the place where the ego starts. It refuses the place with one sentence, or fills the scenario. Everything is
// placed as the ego's driver sees it: ahead of the ego, and towards the kerb or the middle of the road.

#include <cstdint>
#include <functional>
#include <glm/vec3.hpp>
#include <string>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "scenario/scenario_kinds.h"

inline constexpr int kEgo = 0, kOther = 1;  // every recipe adds its actors in this order
inline constexpr float kNose = 2.3f;        // m from the middle of the ego to its front
inline constexpr float kSurelyHit = 0.7f;   // m to the side of the ego's middle
inline constexpr const char* kStraighter = "a straighter lane ahead of the ego";

ScenarioCondition atTime(float seconds);
ScenarioCondition closerThan(float metres, int other);
ScenarioCondition afterTravelling(float metres);

// Why places don't fit: what the one lacked that met the most of a kind's needs.
struct Refusal {
    std::string why;
    int met = -1;
};

struct Recipe {
    using Action = ScenarioEvent::Action;

    const Network& map;
    const GeoCache& geo;
    const ScenarioKindInfo& kind;
    const Road& road;
    const RoadGeo& roadGeo;
    int lane;
    float s;
    Scenario& scenario;
    Refusal& refusal;
    int met = 0;  // needs of the kind, in the order that it names them

    bool drivesLeft = false;
    int dir = 1;                  // the way the ego drives the road
    int kerb = 1;                 // from a lane to the next one towards the ego's kerb, and the sign of an offset that way
    float ahead = 0, behind = 0;  // m of lane, as far as it is open
    float toRoadEnd = 0;          // m to where the lane's node begins, whatever becomes of the lane
    uint32_t node = 0;            // that the lane leads to...
    float toNode = 0;             // ...and the m to its middle
    bool secondBest = false;      // the place will do, but the kind shows better elsewhere

    Recipe(const Network& map, const GeoCache& geo, const ScenarioKindInfo& kind, const Road& road, const RoadGeo& roadGeo,
           int lane, float s, Scenario& scenario, Refusal& refusal);

    // Each returns whether the place has what the kind needs, and else notes why not. The recipe then returns false, too.
    bool need(bool there, const char* elseSentence);
    bool needWhat(bool there, const char* what);  // "Cut-in needs ..."
    bool needAhead(float metres);

    float at(float metresAhead) const { return s + dir * metresAhead; }
    ScenarioPoint pointAhead(float metresAhead) const { return {road.id, lane, at(metresAhead), 0}; }
    glm::vec3 inLane(float metresAhead) const;  // on the map, in the middle of the ego's lane
    // Where so much of that lane is left up to a place. In bends it is longer or shorter than its road.
    float backAlongLane(float metresAhead, float toGo) const;
    // Whether the ego's distance to a place tells that so much of the lane is left: give or take `longer` m, and not already on
    // the other side of a hairpin.
    bool comesStraight(float metresAhead, float toGo, float longer) const;

    // m ahead of the ego, from where to where.
    struct Stretch {
        float from = 0, to = 0;
    };
    // The lanes beside the given one that traffic drives the same way and that are open on the stretch, on the wanted side if
    // there is one; -1 = none.
    int towardsKerb(int from, const Stretch& stretch) const { return neighbour(from, kerb, stretch); }
    int towardsMiddle(int from, const Stretch& stretch) const { return neighbour(from, -kerb, stretch); }
    int oncomingLane(const Stretch& stretch) const;       // the nearest one open there; -1 = none
    float openFrom(int onLane, float metresAhead) const;  // m that a lane goes on from there; 0 where it is not open
    bool isOpen(int onLane, const Stretch& stretch) const;
    bool endsBeyondNode(int onLane) const;  // soon, or it leads nowhere
    bool sameWay(int from, int to) const;   // also where it opens or has closed

    void addEgo(float speed);
    // Starts the ego in a lane, or in the nearest one that is open already: then it changes over as soon as it can.
    void addEgoFor(int goal, float speed);
    ScenarioActor& addActor(const char* name, int onLane, float metresAhead, float speed, ActorKind type = ActorKind::Car);
    ScenarioActor& addActorOn(const Road& onRoad, const char* name, int onLane, float station, float speed,
                              ActorKind type = ActorKind::Car);
    // Waits where `placeAhead` puts them: beside the road, on the sidewalk if there is one, `ahead` m ahead of the ego, or as far
    // as is `needed` with their way to the middle of its lane; that way depends on the place. It returns how far; 0 without so
    // much lane and `behind` m more.
    ScenarioActor& addPedestrian();
    float placeAhead(ScenarioActor& pedestrian, bool farSide, float ahead, float behind,
                     const std::function<float(float way)>& needed);
    float wayOnFoot(const ScenarioActor& pedestrian) const;  // m
    ScenarioEvent& addEvent(int actor, const ScenarioCondition& when, Action action);
    void changeLane(int actor, const ScenarioCondition& when, int to, float duration);
    void takeRoad(int actor, uint32_t to);
    void addParam(ScenarioParam param, const char* field);

private:
    int neighbour(int from, int side, const Stretch& stretch) const;
    void waitBeside(ScenarioActor& pedestrian, bool farSide) const;  // the road, at the station where they are
};

// One for each kind, on the ego's road (recipes_on_road.cpp)...
bool rearEnd(Recipe& recipe);
bool cutIn(Recipe& recipe);
bool laneChange(Recipe& recipe);
bool merging(Recipe& recipe);
bool crossingPedestrian(Recipe& recipe);
bool suddenPedestrian(Recipe& recipe);
bool oncoming(Recipe& recipe);
bool wrongWay(Recipe& recipe);
bool emergency(Recipe& recipe);
bool overtaking(Recipe& recipe);
bool followLead(Recipe& recipe);
// ...tests of emergency braking (recipes_ncap.cpp)...
bool standingCar(Recipe& recipe);
bool slowerCar(Recipe& recipe);
bool brakingCar(Recipe& recipe);
bool nearSidePedestrian(Recipe& recipe);
bool farSidePedestrian(Recipe& recipe);
bool pedestrianAhead(Recipe& recipe);
bool cyclistAhead(Recipe& recipe);
// ...and at the node that it leads to (recipes_at_nodes.cpp).
bool redLight(Recipe& recipe);
bool stopSign(Recipe& recipe);
bool unprotectedLeft(Recipe& recipe);
bool roundabout(Recipe& recipe);
bool highwayMerge(Recipe& recipe);
bool highwayExit(Recipe& recipe);
