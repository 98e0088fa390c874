#pragma once
// Heights that keep their distance where roads cross, and change no faster than traffic can climb.

#include <cstddef>
#include <utility>
#include <vector>

// Points on the roads, tied to their neighbours by the steepest grade between them. Everything starts at 0, and goes up or down
// only where a crossing asks for it, and no farther than it must.
class OsmHeights {
public:
    int addPoint();
    void addSlope(int a, int b, float length, float steepest);  // m, and a fraction

    // Keeps every point of `above` so many metres over all of `below`. The lower road goes down, not the upper one up, when that
    // takes it at least `tunnelDepth` under the ground; 0 = never. False, and nothing changes, when no ramp fits between them.
    bool addCrossing(const std::vector<int>& below, const std::vector<int>& above, float gap, float tunnelDepth);
    // Keeps two points at one height, give or take so many metres. False, and nothing changes, when the crossings forbid it.
    bool addLevel(int a, int b, float tolerance);
    // Allows steeper ramps around a point, for a crossing that has no room, except where `addSlope` allowed hardly any.
    void steepen(int point);

    // Points in a row under ground: between two low places the road does not come up again, nor into the open when it takes so
    // many metres of ground to cover it.
    void addTunnel(std::vector<int> points, float cover) { tunnels_.push_back({std::move(points), cover}); }

    // Points in a row on a bridge: between two high places the deck does not come down again.
    void addDeck(std::vector<int> points) { decks_.push_back(std::move(points)); }

    void solve();
    float at(int point) const { return heights_[point]; }

private:
    struct Slope {
        int a, b;
        float length, steepest;
    };
    struct Step {  // `above` lies at least `gap` over `below`
        int below, above;
        float gap;
        bool sinks;  // it is the lower one that moves
    };
    struct Crossing {
        int middle;  // a point of its own between those below and those above
        std::vector<int> below;
        float tunnelDepth;
        size_t firstStep, endStep;
    };

    struct Tunnel {
        std::vector<int> points;
        float cover;
    };

    void addStep(int below, int above, float gap, bool sinks);
    bool settle(std::vector<int> open, bool up, int watched);
    void settleAll();
    bool raiseShallow();
    std::vector<float> held(const std::vector<int>& row, float side) const;
    void levelTunnels();
    void levelDecks();
    void roundOff();
    bool push(int point, float height, bool up, std::vector<int>& open);
    void takeBack();

    std::vector<float> heights_;  // that satisfy everything so far
    std::vector<Slope> slopes_;
    std::vector<Step> steps_;
    std::vector<std::vector<int>> slopesAt_, stepsAt_;  // by point
    std::vector<std::pair<int, float>> undo_;           // heights before the present rule
    size_t moves_ = 0;                                  // so far
    std::vector<float> fromSteepened_;                  // m, by point, along the slopes that were there
    std::vector<Crossing> crossings_;
    std::vector<Tunnel> tunnels_;
    std::vector<std::vector<int>> decks_;
};
