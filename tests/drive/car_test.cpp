// The car, as somebody at its keys would judge it.

#include "drive/car.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>
#include <random>

#include "drive/ground_contact.h"
#include "support/test_drive.h"

namespace {

constexpr DriveInput kThrottle{.throttle = true}, kBrake{.brake = true}, kHandbrake{.handbrake = true};

// Distance on the map only; a change of height does not count.
float apart(const glm::vec3& a, const glm::vec3& b) { return glm::distance(glm::vec2(a.x, a.z), glm::vec2(b.x, b.z)); }

}  // namespace

TEST(Car, PullsAwayShiftsUpAndStops) {
    TestDrive test(hillside(0), {-400, 0, 0}, kEast);
    test.drive(6, kThrottle);
    EXPECT_GT(test.car.speed(), 100 / 3.6f);
    EXPECT_GT(test.car.gear, 2);
    EXPECT_NEAR(0, test.car.pos.z, 0.1f);
    const float from = test.car.pos.x;
    while (test.car.speed() > 1) test.step(kBrake);
    // Stopping from over 100 km/h within 80 m takes a mean braking of at least 4.8 m/s².
    EXPECT_LT(test.car.pos.x - from, 80);
}

TEST(Car, RollsOffInTheRightGear) {
    for (const auto& [speed, gear] : {std::pair{0.f, 1}, {30 / 3.6f, 1}, {80 / 3.6f, 2}, {130 / 3.6f, 3}}) {
        TestDrive test(hillside(0), {-400, 0, 0}, kEast);
        test.car.roll(speed);
        // roll picks the gear for the speed at once. The second check, after half a second without
        // keys, makes sure that the gearbox does not shift straight out of it again.
        EXPECT_EQ(gear, test.car.gear) << speed;
        test.drive(0.5f, {});
        EXPECT_EQ(gear, test.car.gear) << speed;
    }
}

TEST(Car, StandsWhereNobodyDrives) {
    for (const float grade : {0.f, 0.05f, 0.1f, 0.3f})
        for (const float heading : {kEast, kWest, kNorth})
            for (const DriveInput& keys : {DriveInput{}, kHandbrake}) {
                TestDrive test(hillside(grade), {0, 0, 0}, heading);
                const glm::vec3 start = test.car.pos;
                test.drive(10, keys);
                EXPECT_LT(apart(start, test.car.pos), 0.1f)
                    << grade << ", heading " << heading << ", handbrake " << keys.handbrake;
            }
}

TEST(Car, ReversesNoFasterThanItsGearAllows) {
    TestDrive test(hillside(0), {0, 0, 0}, kEast);
    // With the car at a standstill the brake key means reverse. It faces east, so going backwards
    // makes x negative.
    test.drive(20, kBrake);
    EXPECT_LT(test.car.pos.x, -100);
    EXPECT_LT(test.car.speed(), 70 / 3.6f);
    // The throttle first has to stop the backward roll, and a forward gear must be in by the end
    // of these 5 s.
    test.drive(5, kThrottle);
    EXPECT_GE(test.car.gear, 1);
}

TEST(Car, TurnsAsTightlyToEitherSide) {
    float width[2];
    for (const bool right : {false, true}) {
        TestDrive test(hillside(0), {0, 0, 0}, kNorth, 3);
        float least = 0, most = 0;
        // The car takes 120 steps a second, so this is 12 s or about 36 m at 3 m/s. A circle 12 m
        // wide shows its full width after half a round, some 19 m, so the extremes of x give its
        // diameter.
        for (int i = 0; i < 120 * 12; ++i) {
            test.step({.throttle = test.car.speed() < 3, .left = !right, .right = right});
            least = std::min(least, test.car.pos.x);
            most = std::max(most, test.car.pos.x);
        }
        width[right] = most - least;
    }
    EXPECT_NEAR(width[0], width[1], 0.01f);
    EXPECT_LT(width[0], 12);
}

TEST(Car, SteersWhileItBrakes) {
    for (const float grade : {-0.1f, 0.f, 0.1f})
        for (const float speed : {40 / 3.6f, 80 / 3.6f, 130 / 3.6f})
            for (const float side : {-1.f, 1.f}) {
                TestDrive test(hillside(grade), {0, 0, 0}, kEast);
                test.car.roll(speed);
                float turned = 0;
                while (test.car.speed() > 1) {
                    test.step({.brake = true, .left = side<0, .right = side> 0});
                    // The heading grows to the right, so times side it is positive whenever the
                    // car turns the way its key says.
                    turned = side * (test.car.heading - kEast);
                    // Checked at each step, since a short twitch to the wrong side would not show
                    // in the final angle.
                    ASSERT_GT(turned, -0.01f) << grade << ", " << speed << " m/s, at " << test.car.speed();
                }
                EXPECT_GT(turned, 0.05f) << grade << ", " << speed << " m/s";
                EXPECT_LT(turned, 0.6f) << grade << ", " << speed << " m/s";
            }
}

TEST(Car, SlidesOnASlipperyRoad) {
    // Bounds handed from one grip to the next: each must need more than 1.3 times the distance to
    // stop and turn by less than 0.8 of the angle. The start values let the first grip pass.
    float least = 0, most = INFINITY;
    for (const float grip : {1.f, 0.7f, 0.3f, 0.1f}) {
        float stopped[2], turned[2];
        for (const bool left : {false, true}) {
            TestDrive test(hillside(0), {-400, 0, 0}, kEast);
            test.world.grip = grip;
            test.car.roll(50 / 3.6f);
            while (test.car.speed() > 0.1f) test.step(kBrake);
            stopped[left] = test.car.pos.x + 400;

            // Parks the car anew, so that nothing of the braking carries over into the steering.
            test.car.parkFresh(test.world, {-400, 0, 0}, kEast);
            test.car.roll(50 / 3.6f);
            test.drive(1.5f, {.left = left, .right = !left});
            // The direction of travel and not the heading, because a sliding car can point
            // somewhere other than where it goes.
            turned[left] = std::abs(std::atan2(test.car.vel.z, test.car.vel.x));
        }
        EXPECT_GT(stopped[0], 1.3f * least) << grip;
        EXPECT_LT(turned[0], most) << grip;
        EXPECT_NEAR(turned[0], turned[1], 0.01f) << grip;
        least = stopped[0];
        most = 0.8f * turned[0];
    }
    // 50 km/h at grip 0.1 give 13.9² / (2 * 0.1 * 9.81), or about 98 m.
    EXPECT_GT(least, 70);  // m, on ice
}

// Somebody who lets go of everything stands, where tyres can hold at all.
TEST(Car, StandsOnIceUnlessItIsTooSteep) {
    // Tyres hold as long as the grade is no more than the grip: with 0.1, a grade of 0.1 is just
    // at the bound and 0.3 is far beyond it.
    for (const auto& [grade, stands] : {std::pair{0.05f, true}, {0.1f, true}, {0.3f, false}}) {
        TestDrive test(hillside(grade), {0, 0, 0}, kEast);
        test.world.grip = 0.1f;
        const glm::vec3 start = test.car.pos;
        test.drive(5);
        EXPECT_EQ(stands, apart(start, test.car.pos) < 0.1f) << grade;
    }
}

TEST(Car, KeepsToTheGroundOnHills) {
    // Down a steep slope at speed, braking must not throw the car up.
    for (const float grade : {-0.3f, 0.3f}) {
        TestDrive test(hillside(grade), {0, 0, 0}, kEast);
        while (test.car.speed() < 20) test.step(kThrottle);
        const float from = test.car.pos.x;
        float highest = 0;
        // The bound on x ends the loop even if the car never slows down on the way down.
        while (test.car.speed() > 1 && test.car.pos.x < 400) {
            test.step(kBrake);
            highest = std::max(highest, test.aboveGround());
        }
        EXPECT_LT(highest, kRideHeight + 0.2f) << grade;
        EXPECT_LT(test.car.pos.x - from, 40) << grade;
    }
}

TEST(Car, LeansAsItsPassengersDo) {
    const struct {
        DriveInput keys;
        float speed;
        float nose, right;  // which way they go: +1 up, -1 down, 0 neither
    } cases[] = {{kThrottle, 5, 1, 0}, {kBrake, 25, -1, 0}, {{.right = true}, 15, 0, 1}, {{.left = true}, 15, 0, -1}};
    for (const auto& c : cases) {
        TestDrive test(hillside(0), {0, 0, 0}, kEast, c.speed);
        CarBodyPose pose;
        for (int i = 0; i < 40; ++i) {
            // The pose works out the acceleration from the speed before and after. Two steps of
            // 1/120 s make up the 1/60 s it is told, and the three have to stay in line.
            const glm::vec3 before = test.car.vel;
            test.step(c.keys);
            test.step(c.keys);
            pose.update(test.world, test.car, before, 1 / 60.f);
        }
        if (c.nose != 0) {
            EXPECT_GT(c.nose * pose.lean.x, 0.005f);
        } else {
            // In a right turn the right side rises: the body leans outwards, away from the turn.
            EXPECT_GT(c.right * pose.lean.y, 0.01f);
        }
    }
    TestDrive uphill(hillside(0.2f), {0, 0, 0}, kEast);
    CarBodyPose pose;
    // No time passes here, so the slope has to be taken over at once and not eased in; a grade of
    // 0.2 is about 0.197 rad.
    pose.update(uphill.world, uphill.car, glm::vec3(0), 0);
    EXPECT_NEAR(std::atan(0.2f), pose.ground.x, 0.01f);
}

TEST(Car, RandomKeysNeverBreakIt) {
    std::vector<glm::vec3> first;
    for (const bool again : {false, true}) {
        TestDrive test(bridgeMap(), {150, 8, 0}, kEast);
        // The standard lays down what mt19937 yields for a seed, so both rounds press the same
        // keys.
        std::mt19937 random(7);
        for (int second = 0; second < 120; ++second) {
            const unsigned keys = random();
            // The masks set how often a key is down: throttle in three of four seconds, brake and
            // handbrake in one of eight, the others in one of two.
            test.drive(1, {.throttle = (keys & 3) != 0,
                           .brake = (keys & 28) == 0,
                           .left = (keys & 32) != 0,
                           .right = (keys & 64) != 0,
                           .handbrake = (keys & 896) == 0,
                           .boost = (keys & 1024) != 0});
            ASSERT_TRUE(std::isfinite(test.car.pos.x + test.car.pos.y + test.car.pos.z + test.car.heading));
            ASSERT_LT(test.aboveGround(), 10);
            ASSERT_GT(test.aboveGround(), 0);
            if (again) {
                // Equal to the last bit, without tolerance: the same keys from the same start must
                // give the same drive.
                ASSERT_EQ(first[second], test.car.pos);
            } else {
                first.push_back(test.car.pos);
            }
        }
    }
}
