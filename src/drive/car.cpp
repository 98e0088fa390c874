#include "drive/car.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>

#include "drive/containment.h"
#include "drive/ground_contact.h"
#include "model/plane.h"

namespace {

constexpr float kMass = 1400;                         // kg
constexpr float kGravity = 9.81f;                     // m/s^2
constexpr float kWheelWeight = kMass * kGravity / 4;  // N
constexpr float kYawInertia = 1608.8334f;             // kg m^2

constexpr float kWheelRadius = 0.33f;                // m
constexpr float kExtended = 0.35f, kTravel = 0.16f;  // m of suspension
constexpr float kSpring = 35000, kDamper = 2200;     // N/m, N s/m

constexpr float kGearRatios[] = {3.5f, 0, 3.6f, 2.1f, 1.4f, 1.0f, 0.8f, 0.65f};  // from reverse on
constexpr float kFinalDrive = 3.7f;
constexpr float kTorque = 385;  // N m
constexpr int kTopGear = 6;
constexpr float kIdle = 800, kShiftUp = 6300, kShiftDown = 2600;  // rpm
constexpr float kWheelBrake = 11000, kWheelHandbrake = 9000;      // N

// A car this slow that nobody drives comes to rest, whatever the slope; on ice from higher speeds, where its brakes hold less.
constexpr float kRestSpeed = 0.5f;  // m/s

glm::vec3 inWorld(const glm::vec2& plan) { return {plan.x, 0, plan.y}; }

void addInPlan(glm::vec3& v, const glm::vec2& plan) {
    v.x += plan.x;
    v.z += plan.y;
}

// The keys as the pedals see them: from a standstill the brake drives backwards.
struct Pedals {
    bool throttle = false, brake = false;
};

Pedals pedals(Car& car, const DriveInput& keys) {
    constexpr float kForward = 0.6f, kStanding = 1.2f, kRolls = 1;  // m/s
    const bool throttle = keys.throttle && !keys.brake;
    const float ahead = glm::dot(inPlan(car.vel), car.pose().forward());
    if (car.gear > 0 && keys.brake && ahead < kForward && car.speed() < kStanding) {
        car.gear = -1;
    } else if (car.gear == -1 && (throttle || ahead > kRolls)) {
        car.gear = 1;
    }
    return car.gear == -1 ? Pedals{keys.brake, false} : Pedals{throttle, keys.brake};
}

void followKeys(Car& car, const DriveInput& keys, const Pedals& pedals, float dt) {
    const float steer = float(keys.right - keys.left) * fullLock(car.speed());
    car.throttle += (float(pedals.throttle) - car.throttle) * blend(8, dt);
    car.brake += (float(pedals.brake) - car.brake) * blend(12, dt);
    car.handbrake += (float(keys.handbrake) - car.handbrake) * blend(18, dt);
    car.steer += (steer - car.steer) * blend(kSteerRate, dt);
}

// What holds for all the small steps of one step.
struct Drive {
    Car& car;
    const World& world;
    bool boost = false;
    bool rests = false;       // nobody drives
    float floor = -INFINITY;  // m, lowest height of the car...
    bool pushed = false;      // ...while it is helped off an edge...
    glm::vec2 push{0};        // ...this way
};

// A car that hangs over a low edge gets help to slide off it before it falls.
void helpOffEdge(Drive& drive, float dt) {
    Car& car = drive.car;
    if (!car.overEdge && std::ranges::all_of(car.wheels, &Car::Wheel::contact)) return;
    float depth = 0;
    const glm::vec2 way = edgeOverhang(drive.world, car.pose(), groundUnder(drive.world, car.pose()), depth);
    if (way == glm::vec2(0) || depth > (car.overEdge ? 0.77f : 0.49f)) return;

    constexpr float kFall = 0.47f;  // m
    constexpr float kHelp = 2.5f;   // m/s^2
    const float falling = std::max(-car.vel.y, 0.f);
    const float drop = std::max(kFall - depth, 0.04f);
    const float time = std::max((std::sqrt(falling * falling + 2 * kGravity * drop) - falling) / kGravity, 0.03f);
    drive.pushed = true;
    drive.push = glm::normalize(way);
    const float missing = glm::length(way) / time - glm::dot(inPlan(car.vel), drive.push);
    if (missing > 0) addInPlan(car.vel, std::min(kHelp * dt, missing) * drive.push);
    drive.floor = std::min(car.pos.y + depth - kFall, car.pos.y + (car.overEdge ? 0.05f : 0.f));
}

float torqueAt(float rpm) { return kTorque * (0.55f + 0.65f * std::sin(2.6f * std::clamp(rpm / 6500, 0.f, 1.f))); }

float ratioOf(const Car& car) { return kGearRatios[car.gear + 1] * kFinalDrive; }
// At which the wheels turn the engine.
float wheelRpm(const Car& car, float speed) { return std::abs(speed) / kWheelRadius * ratioOf(car) * 60 / glm::two_pi<float>(); }

void shift(Car& car) {
    if (car.gear >= 1 && car.gear < kTopGear && car.rpm > kShiftUp) {
        ++car.gear;
    } else if (car.gear >= 2 && car.rpm < kShiftDown) {
        --car.gear;
    }
}

// Runs the engine; returns its force on the road, N, forward.
float engine(Car& car, bool boost, bool mayShift, float h) {
    const float ahead = glm::dot(inPlan(car.vel), car.pose().forward());
    const float turning = wheelRpm(car, ahead);
    car.rpm += (900 * car.throttle + std::clamp(turning, kIdle, kRedLine) - car.rpm) * blend(6, h);
    car.rpm = std::clamp(car.rpm, kIdle, kRedLine);
    if (mayShift) shift(car);

    float force = car.throttle * torqueAt(car.rpm) * (boost ? 1.35f : 1) * ratioOf(car) / kWheelRadius;
    if (car.gear == -1) force *= turning < kRedLine ? -0.45f : 0;
    // On ice the engine must not drag the rear wheels out of line, so it turns along more easily.
    if (std::abs(ahead) > 0.5f)
        force -= std::copysign(car.grip * (1 - car.throttle) * 80 * (car.rpm / 6500) * ratioOf(car) / kWheelRadius, ahead);
    return force;
}

// How the ground carries the car: on all sides, or it tips over an edge.
struct Support {
    bool full = true;
    glm::vec2 tip{0};
};

Support supportOf(const Drive& drive, const WheelGround& ground) {
    if (drive.pushed) return {false, drive.push};
    const auto& on = ground.reachable;
    if ((on[0] || on[2]) && (on[1] || on[3]) && (on[0] || on[1]) && (on[2] || on[3])) return {};

    constexpr float kDrop = 0.45f;  // m
    const CarPose car = drive.car.pose();
    float level = -INFINITY;
    glm::vec2 standing{0};
    int wheels = 0;
    for (size_t i = 0; i < 4; ++i) {
        if (!on[i]) continue;
        level = std::max(level, ground.under[i].height - ground.rise(kWheels[i].across, kWheels[i].along));
        standing += car.at(kWheels[i].across, kWheels[i].along) - car.plan();
        ++wheels;
    }
    if (level - kDrop <= drive.world.under(car.plan(), car.pos.y).height) return {};
    const glm::vec2 mean = standing / float(wheels), away = -mean;
    return {false, glm::dot(mean, mean) > 1e-6f ? glm::normalize(away) : away};
}

// What the wheels do to the car in one small step.
struct Forces {
    glm::vec3 sum{0};         // N
    float yaw = 0;            // N m
    float grip = 0;           // N, the most that the tyres can hold
    float lowest = INFINITY;  // m, where the springs are at their end
    bool contact = false;
};

struct WheelState {
    size_t index;
    float drive;  // N that the engine puts on this wheel
    float load;   // N, shifted by speeding up and braking
    float tyre;   // grip
    glm::vec2 offset;
};

void rollWheel(const Car& car, Car::Wheel& wheel, const WheelState& state, float speed, float h) {
    float rate = speed / kWheelRadius;
    if (state.index >= 2) {
        const float most = 1.05f * state.tyre * state.load;
        if (state.drive > most && car.throttle > 0.3f) rate += 6 + 14 * (state.drive / most - 1);
        if (car.handbrake > 0.5f && std::abs(speed) > 1.5f) rate = 0;
    }
    wheel.spin += rate * h;
}

void addTyre(Car& car, const WheelState& state, Forces& forces, float h) {
    // Rad of slip. On ice a tyre is as stiff as on a dry road, only that it slides sooner.
    const float soft = 0.1f * car.grip;
    Car::Wheel& wheel = car.wheels[state.index];
    const CarPose pointing{car.pos, car.heading + wheel.steer};
    const glm::vec2 velocity = inPlan(car.vel) + car.yawRate * glm::vec2(-state.offset.y, state.offset.x);
    const float along = glm::dot(velocity, pointing.forward()), across = glm::dot(velocity, pointing.right());
    wheel.slip = std::atan2(-across, std::abs(along) + 1.6f);

    const float most = 1.05f * state.tyre * state.load;
    const float sliding = std::clamp(0.45f * (std::abs(wheel.slip) - 0.44f), 0.f, 0.3f);
    const bool rear = state.index >= 2;
    // Locked wheels don't steer, and a locked rear axle comes round: the foot brake, with the engine, leaves both some grip.
    const float spare = (rear ? 0.4f : 0.85f) * most + std::min(state.drive, 0.f);
    const float brake =
        std::min(car.grip * kWheelBrake * car.brake, std::max(spare, 0.f)) + (rear ? kWheelHandbrake * car.handbrake : 0);
    const float pull = std::min(0.88f * most, state.drive) - brake * std::clamp(along / (2 * car.grip), -1.f, 1.f) -
                       2 * along * state.load / kWheelWeight;
    const float used = std::clamp(pull / most, -1.f, 1.f);
    const float side = state.tyre * state.load * std::tanh(wheel.slip / soft) * (1 - sliding) * std::sqrt(1 - used * used);
    const glm::vec2 force = used * most * pointing.forward() + side * pointing.right();
    addInPlan(forces.sum, force);
    forces.yaw += cross(state.offset, force);
    forces.grip += most;
    rollWheel(car, wheel, state, along, h);
}

Forces wheelForces(Car& car, const WheelGround& ground, bool supported, float engine, float h) {
    constexpr float kInner = 1.3f, kOuter = 0.7f;  // the wheel on the inner side of a bend steers more
    constexpr float kAtEnd = 0.19f;                // m above the ground where the springs end
    Forces forces;
    const float transfer = car.accel.x * kMass * 0.5f / kWheelbase / 2;
    for (size_t i = 0; i < 4; ++i) {
        Car::Wheel& wheel = car.wheels[i];
        const bool front = i < 2;
        const auto [across, along] = kWheels[i];
        wheel.steer = !front ? 0 : car.steer * (across * car.steer > 0 ? kInner : kOuter);
        const float rise = ground.rise(across, along);
        const float gap = car.pos.y + rise - ground.under[i].height;
        wheel.contact = gap <= kExtended && ground.reachable[i];
        if (!wheel.contact) {
            wheel.slip = 0;
            wheel.suspension += (kExtended - wheel.suspension) * blend(10, h);
            continue;
        }
        const glm::vec2 offset = car.pose().at(across, along) - inPlan(car.pos);
        wheel.contactPoint = {car.pos.x + offset.x, ground.under[i].height, car.pos.z + offset.y};
        const float pressed = std::clamp(kExtended - gap, 0.f, kTravel), before = kExtended - wheel.suspension;
        wheel.suspension = kExtended - pressed;
        float load = std::max(0.f, kSpring * pressed + kDamper * (pressed - before) / h);
        if (supported) {
            forces.lowest = std::min(forces.lowest, ground.under[i].height + kAtEnd - rise);
        } else {
            load *= 0.15f;
        }
        forces.sum += load * ground.under[i].normal;
        forces.contact = true;
        const float tyre = car.grip * (front ? 1.65f : 2.05f * (1 - 0.62f * car.handbrake));
        addTyre(car, {i, front ? 0 : engine / 2, std::clamp(load + (front ? -transfer : transfer), 250.f, 20000.f), tyre, offset},
                forces, h);
    }
    return forces;
}

// Brings a car that nobody drives to rest, as far as its tyres grip: `before` is its velocity before this small step's forces.
void rest(Car& car, const glm::vec2& before, float grip, float h) {
    constexpr float kGently = 10;    // 1/s
    constexpr float kStill = 0.01f;  // m/s
    const glm::vec2 wanted = glm::length(before) < kStill ? glm::vec2(0) : before * std::exp(-kGently * h);
    const glm::vec2 change = wanted - inPlan(car.vel);
    const float needed = glm::length(change), most = grip / kMass * h;
    addInPlan(car.vel, needed > most ? most / needed * change : change);
    car.yawRate *= std::exp(-kGently * h);
}

void raiseTo(Car& car, float height, float rise) {
    if (car.pos.y >= height) return;
    car.pos.y = height;
    // Down a slope the ground falls away as fast as the car drives: only what is slower than that was a landing.
    car.vel.y = std::max(car.vel.y, rise);
}

void move(Drive& drive, const WheelGround& ground, const Support& support, Forces forces, float h) {
    Car& car = drive.car;
    const CarPose pose = car.pose();
    const glm::vec2 force = inPlan(forces.sum);
    car.accel += (glm::vec2(glm::dot(force, pose.forward()), glm::dot(force, pose.right())) / kMass - car.accel) * blend(6, h);

    forces.sum.y -= kMass * kGravity;
    if (!support.full) {
        constexpr float kTip = 0.12f;  // of its weight
        car.overEdge = true;
        car.edgeDir = inWorld(support.tip);
        if (!drive.pushed) forces.sum += kTip * kMass * kGravity * car.edgeDir;
    }
    constexpr float kDrag = 0.4312f;  // N s^2/m^2
    forces.sum -= kDrag * car.speed() * car.vel;

    const glm::vec2 before = inPlan(car.vel);
    car.vel += forces.sum / kMass * h;
    if (drive.rests && support.full && forces.contact && glm::length(before) < kRestSpeed / std::sqrt(car.grip))
        rest(car, before, forces.grip, h);
    car.pos += car.vel * h;

    const glm::vec2 velocity = inPlan(car.vel);
    const float rise = ground.rise(glm::dot(velocity, pose.right()), glm::dot(velocity, pose.forward()));
    if (forces.lowest < INFINITY) raiseTo(car, forces.lowest, rise);
    raiseTo(car, drive.floor, rise);
    raiseTo(car, drive.world.under(inPlan(car.pos), car.pos.y).height + 0.12f, rise);

    const float damping = forces.contact ? 0.9f + 2.2f * std::min(car.speed() / 38, 1.f) : 0.15f;
    car.yawRate = std::clamp((car.yawRate + forces.yaw / kYawInertia * h) * std::exp(-damping * h), -3.f, 3.f);
    car.heading += car.yawRate * h;
}

void smallStep(Drive& drive, bool first, float h) {
    const float force = engine(drive.car, drive.boost, first, h);
    const WheelGround ground = groundUnder(drive.world, drive.car.pose());
    const Support support = supportOf(drive, ground);
    move(drive, ground, support, wheelForces(drive.car, ground, support.full, force, h), h);
}

void smokeTyres(const Car& car, Rng& rng, const DriveFx& fx) {
    for (const size_t rear : {2, 3}) {
        const Car::Wheel& wheel = car.wheels[rear];
        const float strength = std::min(1.f, 2 * std::abs(wheel.slip) + 0.4f * car.handbrake);
        if (!wheel.contact || strength <= 0.5f || car.speed() <= 5) continue;
        if (rng.next() < 0.55f * strength && fx.smoke) fx.smoke(wheel.contactPoint, strength);
    }
}

// Bounces one half of the car off a solid that it was moved out of. Returns whether the impact was hard.
bool bounce(Car& car, const glm::vec2& push, CarHalf half) {
    constexpr float kTouch = 0.05f, kHard = 6;  // m/s
    constexpr float kBounce = 1.15f;            // times the speed into the solid
    constexpr float kCentre = 1.134f;           // m from the middle to that of a half
    if (glm::dot(push, push) < 1e-8f) return false;
    addInPlan(car.pos, push);
    const glm::vec2 out = glm::normalize(push);
    const float into = -glm::dot(inPlan(car.vel), out);
    if (into <= kTouch) return false;
    const glm::vec2 impulse = kBounce * into * kMass * out;
    addInPlan(car.vel, impulse / kMass);
    const float rub = 1 - std::min(0.02f * into, 0.25f);
    car.vel.x *= rub;
    car.vel.z *= rub;
    const glm::vec2 arm = (half == CarHalf::Front ? kCentre : -kCentre) * car.pose().forward();
    car.yawRate += 0.6f * cross(arm, impulse) / kYawInertia;
    return into > kHard;
}

void collide(Car& car, const Obstacles& obstacles, const DriveFx& fx) {
    bool hard = false;
    for (const CarHalf half : {CarHalf::Front, CarHalf::Rear}) hard |= bounce(car, resolve(obstacles, car.pose(), half), half);
    if (!hard) return;
    car.yawRate *= 0.75f;
    if (fx.sparks) fx.sparks(car.pos);
}

void stayBetweenWalls(Car& car, const World& world, const Obstacles& obstacles, const CarPose& before, float dt) {
    const CarMove move{before, car.pose(), groundUnder(world, car.pose()), inPlan(car.vel), car.overEdge};
    const glm::vec2 front = clampToHighway(world, obstacles, move, CarHalf::Front);
    const glm::vec2 rear = clampToHighway(world, obstacles, move, CarHalf::Rear);
    const glm::vec2 push = glm::length(rear) > glm::length(front) ? rear : front;
    if (glm::length(push) <= 1e-5f) return;
    addInPlan(car.pos, push);
    const glm::vec2 out = glm::normalize(push);
    const float into = -glm::dot(inPlan(car.vel), out);
    if (into <= 0) return;
    const float taken = blend(28, dt) * into;
    addInPlan(car.vel, taken * out);
    if (const float speed = car.speed(); speed > 0.05f)
        addInPlan(car.vel, -std::min(0.35f * taken, speed) / speed * inPlan(car.vel));
}

void stayOnLand(Car& car, const World& world, const glm::vec3& before, float dt) {
    const glm::vec3 held = world.keepOnLand(car.pos, before);
    if (held.y > car.pos.y) {  // in deep water
        car.pos.y = held.y;
        car.vel.y = std::max(car.vel.y, 0.f);
        car.vel.x *= std::exp(-3 * dt);
        car.vel.z *= std::exp(-3 * dt);
    }
    const glm::vec2 back = inPlan(held - car.pos);
    if (glm::length(back) > 1e-6f) {  // however little: who presses on would creep in
        addInPlan(car.pos, back);
        const glm::vec2 inwards = glm::normalize(back);
        addInPlan(car.vel, std::max(0.f, -glm::dot(inPlan(car.vel), inwards)) * inwards);
    }
    if (!world.surface(inPlan(car.pos), car.pos.y)) {  // pressed into a hill, where nothing carries it
        car.pos.y = std::max(car.pos.y, before.y);
        car.vel.y = std::max(car.vel.y, 0.f);
    }
    car.pos.y = std::max(car.pos.y, world.under(inPlan(car.pos), car.pos.y).height + 0.05f);
}

}  // namespace

float Rng::next() {
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return float(state >> 8) * 0x1p-24f;
}

float fullLock(float speed) { return 0.62f * (1 - 0.8f * std::min(speed / 34, 1.f)); }

void Car::parkFresh(const World& world, const glm::vec3& at, float towards) {
    constexpr float kAbove = 0.3f;  // m
    Car fresh;                      // `at` may be this car's own place
    fresh.grip = world.grip;
    fresh.heading = towards;
    fresh.pos = {at.x, world.height({at.x, at.z}, at.y + kAbove) + kRideHeight, at.z};
    *this = fresh;
}

void Car::roll(float speed) {
    const glm::vec2 velocity = speed * pose().forward();
    vel = {velocity.x, 0, velocity.y};
    for (gear = 1;; ++gear) {
        rpm = std::clamp(wheelRpm(*this, speed), kIdle, kRedLine);
        if (gear == kTopGear || rpm <= kShiftUp) return;
    }
}

void Car::step(float dt, const DriveInput& keys, const World& world, Rng& rng, const DriveFx& fx) {
    constexpr float kReach = 6;         // m around the car's middle that one step can touch
    constexpr float kSmallSteps = 240;  // per second
    const CarPose before = pose();
    grip = world.grip;
    const Pedals down = pedals(*this, keys);
    followKeys(*this, keys, down, dt);

    Drive drive{*this, world, keys.boost, !down.throttle};
    helpOffEdge(drive, dt);
    overEdge = false;
    const int steps = std::clamp(static_cast<int>(std::ceil(dt * kSmallSteps - 0.01f)), 1, 16);
    for (int i = 0; i < steps; ++i) smallStep(drive, i == 0, dt / float(steps));

    smokeTyres(*this, rng, fx);
    const Obstacles& obstacles = world.around(inPlan(pos), kReach);
    collide(*this, obstacles, fx);
    stayBetweenWalls(*this, world, obstacles, before, dt);
    stayOnLand(*this, world, before.pos, dt);
}
