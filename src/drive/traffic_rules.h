#pragma once
// Watches how somebody drives: against a lane, too fast, off the road, over solid lines, or where a junction does not allow it.

#include <array>

#include "drive/navigation.h"

// km/h, that a driver may go before somebody minds.
inline float toleratedSpeed(float limit) { return 1.05f * limit + 2; }

class TrafficRules {
public:
    enum Rule : int { WrongWay, ForbiddenTurn, SolidLine, Speeding, OffRoad };
    static constexpr int kRuleCount = 5;

    TrafficRules(const Network& map, const GeoCache& geo, const LaneRouter& router);

    // Where the car is, without judging how it got there.
    void look(const Car& car, const Navigation& navigation);
    // After `dt` seconds of driving, `time` of the whole drive.
    void update(const Car& car, const Navigation& navigation, float time, float dt, DriveLog& log);
    // The car was put somewhere else.
    void forgetLane() { known_ = false; }
    void clear() { breaches = {}; }

    std::array<int, kRuleCount> breaches{};

    const LaneWay& lane() const { return last_; }  // that the car was last settled in; `road` 0 = none

    // Where the car is, and what its driver may want to know about its lane.
    LaneFix fix;
    float limit = 0;        // km/h, 0 = none
    float laneEndsIn = -1;  // m; -1 = not in sight
    int moveOver = 0;       // to leave it: -1 left, +1 right, as the driver sees it
    float offRoadFor = 0;   // s

private:
    // Something that counts once it has lasted, and then not again until it has stopped.
    struct Episode {
        float lasted = 0;  // s
        bool logged = false;
        bool goesOn(float dt, float tolerated);
    };

    void locate(const Car& car, const Navigation& navigation);
    bool turnsRound() const;
    void checkSpeed(const Car& car, float dt, float time, DriveLog& log);
    void checkLane(const Car& car, const Navigation& navigation, float dt, float time, DriveLog& log);
    bool leadsTo(const LaneWay& from, const LaneWay& to, int throughShort) const;
    std::string forbiddenTurn(const LaneWay& to) const;
    void lookForLaneEnd();
    void log(Rule rule, std::string text, float time, DriveLog& log);

    const Network& map_;
    const GeoCache& geo_;
    const LaneRouter& router_;
    Episode wrongWay_, speeding_, offRoad_;
    LaneWay last_;  // the lane that the car was last settled in
    bool known_ = false;
    float settled_ = 0;  // m in another road's lane
    LaneWay before_;     // the lane from which the car came onto this road...
    float onRoad_ = 0;   // ...so many m ago
};
