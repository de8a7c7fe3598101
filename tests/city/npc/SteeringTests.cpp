#include "city/npc/Locomotion.h"
#include "city/npc/Steering.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(Steering, LeadsRoundABenchThatStandsRightInTheWay) {
    constexpr float Step = 1 / 60.0f, Radius = 0.3f, Speed = 2;
    for (const float yaw : {0.0f, 30.0f, 90.0f}) {
        SCOPED_TRACE(yaw);
        PropGrid props;
        props.File(std::vector<StandingProp>{{.Rotation = AngleAxis(yaw, Up), .Size{1.8f, 0.9f, 0.6f}, .HasSeats = true}});
        Vec3 place(0, 0, -3);
        const Vec3 destination(0, 0, 3);
        float nearest = INFINITY;
        for (float time = 0; time < 6 && Distance(place, destination) > 0.1f; time += Step) {
            const Vec3 way = Normalized(destination - place) * Speed;
            place += WalkRoundProps(props, place, Radius, way, Step) * Step;
            nearest = std::min(nearest, Length(place));
        }
        EXPECT_LT(Distance(place, destination), 0.2f);
        EXPECT_GT(nearest, 0.5f);
    }
}

// Somebody who runs straight against something narrow, as along a house past the end of a bench, goes on beside it.
TEST(Steering, NobodyStaysBeforeAPostOrTheEndOfABench) {
    constexpr float Step = 1 / 60.0f, Radius = 0.3f;
    const struct {
        std::string_view Name;
        StandingProp Prop;
        bool IsPassed, IsPassedByTheFront;
    } cases[] = {
        {"a post", {.Rotation = Identity, .Size{0.3f, 3, 0.3f}}, true, false},
        {"the end of a bench", {.Rotation = AngleAxis(90, Up), .Size{1.6f, 0.9f, 0.6f}, .HasSeats = true}, true, true},
        {"the back of a bench", {.Rotation = Identity, .Size{1.6f, 0.9f, 0.6f}, .HasSeats = true}, false, false},
    };
    for (const auto& [name, prop, isPassed, isPassedByTheFront] : cases) {
        for (const float aside : {-0.15f, 0.0f, 0.15f}) {
            SCOPED_TRACE(fmt::format("{} {}", name, aside));
            PropGrid props;
            props.File(std::span(&prop, 1));
            Vec3 place(aside, 0, -2);
            float side = 0;  // on which it is passed
            for (float time = 0; time < 2; time += Step) {
                place += SlideAlongProps(props, place, Radius, Forward * 4.0f, Step) * Step;
                if (std::abs(place.z) < 0.1f) side = place.x;
            }
            EXPECT_EQ(place.z > 1, isPassed);
            EXPECT_TRUE(!isPassedByTheFront || Dot(side * Right, prop.Rotation * Forward) > 0) << "a wall may stand behind it";
        }
    }
}

TEST(Steering, NobodyRunsThroughThoseWhoSit) {
    constexpr float Step = 1 / 60.0f, Radius = 0.3f;
    PeopleGrid people;
    people.File(std::vector<NpcHashEntityComponent>{{.ColliderRadius = Radius, .Sits = true}});
    Vec3 place(0.1f, 0, -2);
    float nearest = INFINITY;
    for (float time = 0; time < 2; time += Step) {
        place += SlideAlongPeople(people, Entity(), place, Radius, Forward * 4.0f, Step, /*alongCharacters=*/false) * Step;
        nearest = std::min(nearest, Length(place));
    }
    EXPECT_GT(nearest, 0.55f);
    EXPECT_GT(place.z, 1);
}

TEST(Steering, ARunnerSlipsPastOneAndShouldersHisWayThroughACrowd) {
    constexpr float Step = 1 / 60.0f, Radius = 0.3f, RunningSpeed = 6;
    const World world;
    const NpcHashEntityComponent one{.Position{0.05f, 0, 0}, .ColliderRadius = Radius};
    std::vector<NpcHashEntityComponent> crowd;
    for (int i = 0; i < 15; ++i) crowd.push_back({.Position{i % 5 * 0.6f - 1.2f, 0, i / 5 * 0.6f}, .ColliderRadius = Radius});
    std::vector<NpcHashEntityComponent> fleeing = crowd;
    for (NpcHashEntityComponent& each : fleeing) each.Velocity = Forward * 3.0f;
    const struct {
        std::string_view Name;
        std::vector<NpcHashEntityComponent> People;
        float LeastSeconds, MostSeconds;  // for 6 m
    } cases[] = {{"one", {one}, 0.9f, 1.1f}, {"a crowd", crowd, 1.5f, 3}, {"who flees", fleeing, 0.9f, 1.1f}};
    for (const auto& [name, standing, least, most] : cases) {
        SCOPED_TRACE(name);
        PeopleGrid people;
        people.File(standing);
        Vec3 place(0, 0, -3);
        float seconds = 0, nearest = INFINITY;
        for (; place.z < 3 && seconds < 10; seconds += Step) {
            place += ThroughPedestrians(world.Entities(), people, place, Radius, Forward, RunningSpeed) * (RunningSpeed * Step);
            nearest = std::min(nearest, Distance(place, standing.front().Position));
        }
        EXPECT_GT(seconds, least);
        EXPECT_LT(seconds, most);
        EXPECT_TRUE(standing.size() > 1 || nearest > 0.4f);
    }
}

CarHashEntityComponent StandingCar(const Vec3& place, float yaw = 0) {
    return {.Position = place, .Rotation = AngleAxis(yaw, Up), .BoundsSize{1.8f, 1.4f, 4.6f}};
}

// Whoever can't get there stands as near as he gets.
TEST(Steering, LeadsRoundCarsAndEndsBesideOneThatStandsOnTheDestination) {
    constexpr float Step = 1 / 60.0f, Radius = 0.35f, Speed = 4;
    const struct {
        std::string_view Name;
        std::vector<CarHashEntityComponent> Cars;
        Vec3 Destination;
        float Missing;  // metres, at most
    } cases[] = {
        {"behind one", {StandingCar({0, 0, 3})}, {0, 0, 7}, 0.2f},
        {"behind one that stands across", {StandingCar({0, 0, 3}, 80)}, {0, 0, 7}, 0.2f},
        {"in one", {StandingCar({0, 0, 3})}, {0.3f, 0, 3.5f}, 1.1f},
        {"between two", {StandingCar({-2, 0, 3}), StandingCar({2, 0, 4})}, {0, 0, 3}, 0.2f},
        {"beyond a row",
         {StandingCar({0, 0, 3}, 90), StandingCar({5, 0, 3}, 90), StandingCar({-5, 0, 3}, 90)},
         {0, 0, 6},
         0.2f},
        {"in a car of two that touch", {StandingCar({0, 0, 3}), StandingCar({1.9f, 0, 3})}, {0.9f, 0, 3}, 2.6f},
    };
    for (const auto& [name, standing, destination, missing] : cases) {
        SCOPED_TRACE(name);
        CarGrid cars;
        cars.File(standing);
        Vec3 place(0.1f, 0, -1);
        Vec2 input(1);
        for (float time = 0; time < 10 && input != Vec2(0); time += Step) {
            input = InputRoundCars(cars, {}, place, destination, Radius);
            place += SlideAlongCars(cars, place, Radius, Vec3(input.x, 0, input.y) * Speed, Step) * Step;
        }
        EXPECT_EQ(input, Vec2(0)) << "he runs on the spot";
        EXPECT_LT(Distance(place, destination), missing);
    }
}

TEST(Steering, LetsWhoeverIsHeldStandForMostOfTheTime) {
    constexpr float Step = 0.02f;
    HeadwayComponent headway;
    float runs = 0;
    for (float time = 0; time < 20; time += Step)
        if (!RestsFromTrying(headway, Zero, /*wantsToGo=*/true, Step)) runs += Step;
    EXPECT_LT(runs, 6);
    EXPECT_GT(runs, 2) << "he never tries again";
    Vec3 place(0, 0, 0);
    for (float time = 0; time < 20; time += Step) {
        place += Forward * Step;
        if (time > 5) EXPECT_FALSE(RestsFromTrying(headway, place, /*wantsToGo=*/true, Step));
        else RestsFromTrying(headway, place, /*wantsToGo=*/true, Step);
    }
}

}  // namespace
}  // namespace city
