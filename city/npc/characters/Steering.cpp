#include "city/npc/Steering.h"

#include "city/pedestrians/LocalAvoidance.h"
#include "city/vehicles/CarFootprint.h"

#include <glm/common.hpp>

namespace city {

namespace {

struct Gap {
    Vec3 Outwards{0, 0, 0};     // from what is in the way, on the ground; zero for who is above or below it
    float Distance = INFINITY;  // negative inside it
};

// Measured at the chest, so that a car that lies on its side is as wide as it looks.
Gap GapTo(const Vec3& place, const Quat& rotation, const Vec3& size, const Vec3& feet) {
    constexpr float ChestHeight = 0.9f, Level = 0.7f;
    const Vec3 half = size * 0.5f;
    const Vec3 way = Conjugate(rotation) * (feet + Up * ChestHeight - place) - Up * half.y;
    const Vec3 beyond = glm::abs(way) - half;
    if (const Vec3 outside = glm::max(beyond, Zero); outside != Zero)
        return {NormalizedSafe(Flat(rotation * (outside * glm::sign(way)))), Length(outside)};

    Gap nearest{.Distance = -INFINITY};
    for (int axis = 0; axis < 3; ++axis) {
        Vec3 side = Zero;
        side[axis] = way[axis] < 0 ? -1.0f : 1.0f;
        const Vec3 outwards = rotation * side;
        if (std::abs(outwards.y) < Level && beyond[axis] > nearest.Distance)
            nearest = {NormalizedSafe(Flat(outwards)), beyond[axis]};
    }
    return nearest;
}

// On the shortest way round a car. In each frame it is looked for anew, and who keeps to it finds the same one again.
Vec3 NextCorner(const CarHashEntityComponent& car, const Vec3& from, const Vec3& to, float radius) {
    constexpr float Berth = 0.4f, Passed = 0.3f;  // metres
    const ObstacleSquare body(car, radius);
    const ObstacleLayout outline(car.Position, car.Rotation, car.BoundsSize * 0.5f, radius + Berth);
    std::array corners{outline.LeftBottomPoint, outline.LeftTopPoint, outline.RightTopPoint, outline.RightBottomPoint};
    for (Vec3& corner : corners) corner.y = from.y;

    const auto lengthFrom = [&](int corner, int step) {
        float length = 0;
        for (int i = 0; i < 3 && body.FindCrossing(corners[corner], to); ++i) {
            const int next = (corner + step + 4) % 4;
            length += Distance(corners[corner], corners[next]);
            corner = next;
        }
        return length + Distance(corners[corner], to);
    };
    Vec3 best = to;
    float shortest = INFINITY;
    for (int i = 0; i < 4; ++i) {
        const float distance = Distance(from, corners[i]);
        if (distance < Passed || body.FindCrossing(from, corners[i])) continue;
        const float length = distance + std::min(lengthFrom(i, 1), lengthFrom(i, -1));
        if (length < shortest) shortest = length, best = corners[i];
    }
    return best;
}

// Of a way that begins outside the car, by the slabs of its outline. 1: it does not lead into it.
float ShareBefore(const CarHashEntityComponent& car, const Vec3& from, const Vec3& to, float radius) {
    const Quat toCar = Conjugate(car.Rotation);
    const Vec3 start = toCar * (from - car.Position), way = toCar * (to - from);
    float enters = 0, leaves = 1;
    bool isInside = true;
    for (const int axis : {0, 2}) {
        const float half = car.BoundsSize[axis] / 2 + radius;
        isInside &= std::abs(start[axis]) < half;
        if (way[axis] == 0 && std::abs(start[axis]) >= half) return 1;
        if (way[axis] == 0) continue;
        const float one = (-half - start[axis]) / way[axis], other = (half - start[axis]) / way[axis];
        enters = std::max(enters, std::min(one, other));
        leaves = std::min(leaves, std::max(one, other));
    }
    return isInside || enters > leaves ? 1 : enters;
}

constexpr float StepAway = 1, LeapAway = 2.5f;  // m/s

// Who stands too near steps away.
void SlideAlong(const Gap& gap, float radius, float seconds, Vec3& velocity, float pace = StepAway) {
    const float least = std::min((radius - gap.Distance) / seconds, pace), leaving = Dot(velocity, gap.Outwards);
    if (leaving < least) velocity += gap.Outwards * (least - leaving);
}

}  // namespace

Vec3 StepApart(const Vec3& other, const Vec3& place) {
    constexpr float Room = 3.6f;  // metres
    const Vec3 way = Flat(place - other);
    const float distance = Length(way);
    return distance > 0 && distance < Room ? way * (1 / distance - 1 / Room) : Zero;
}

bool RunsPeopleOver(const CarHashEntityComponent& car) {
    constexpr float Slowest = 3;  // m/s
    return LengthSquared(Flat(car.Velocity)) > Slowest * Slowest;
}

CarHashEntityComponent SweptBy(CarHashEntityComponent car, float seconds) {
    const float way = Dot(car.Velocity, car.Rotation * Forward) * seconds;
    car.Position += car.Rotation * Forward * (way / 2);
    car.BoundsSize.z += std::abs(way);
    return car;
}

Vec2 InputRoundCars(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const Vec3& point, float radius) {
    constexpr int MostCars = 3;
    constexpr float Brushing = 0.1f;  // who would only brush past a car slides along it
    Vec3 aim = point;
    for (int i = 0; i < MostCars; ++i) {
        const auto* car = LocalAvoidance::FindBlockingCar(cars, config, from, aim, radius - Brushing);
        if (!car) break;
        aim = NextCorner(*car, from, aim, radius - Brushing);
    }
    return InputTowards(from, aim);
}

Vec3 UpToCars(const CarGrid& cars, const Vec3& from, const Vec3& to, float radius) {
    float share = 1;
    cars.Near(from, CarReach + Distance(from, to), [&](const CarHashEntityComponent& car) {
        share = std::min(share, ShareBefore(car, from, to, radius));
        return false;
    });
    return Lerp(from, to, share);
}

Vec3 SlideAlongCars(const CarGrid& cars, const Vec3& position, float radius, Vec3 velocity, float seconds, float foresight) {
    constexpr int Passes = 2;      // what slides along one car may run into the next
    constexpr float Fastest = 20;  // m/s
    for (int pass = 0; pass < Passes; ++pass) {
        cars.Near(position, CarReach + Fastest * foresight, [&](const CarHashEntityComponent& car) {
            const CarHashEntityComponent swept = SweptBy(car, foresight);
            const bool leaps = foresight > 0 && RunsPeopleOver(car);
            SlideAlong(GapTo(swept.Position, swept.Rotation, swept.BoundsSize, position), radius, seconds, velocity,
                       leaps ? LeapAway : StepAway);
            return false;
        });
    }
    return velocity;
}

namespace {

constexpr float BenchReach = 3;  // metres, from its middle

Gap GapTo(const StandingBench& bench, const Vec3& position) {
    constexpr float ToTheChest = 1.5f;
    return GapTo(bench.Middle, bench.Rotation, {bench.Size.x, ToTheChest, bench.Size.z}, position);
}

}  // namespace

Vec3 SlideAlongBenches(const StandingBenches& benches, const Vec3& position, float radius, Vec3 velocity, float seconds) {
    for (const StandingBench& bench : *benches.All) {
        if (DistanceSquared(bench.Middle, position) < BenchReach * BenchReach)
            SlideAlong(GapTo(bench, position), radius, seconds, velocity);
    }
    return velocity;
}

Vec3 WalkRoundBenches(const StandingBenches& benches, const Vec3& position, float radius, Vec3 velocity, float seconds) {
    constexpr float Room = 0.2f, Against = 0.5f;  // metres, and the cosine of 60°
    for (const StandingBench& bench : *benches.All) {
        if (DistanceSquared(bench.Middle, position) > BenchReach * BenchReach) continue;
        const Gap gap = GapTo(bench, position);
        const float speed = Length(velocity);
        if (gap.Distance < radius + Room && Dot(velocity, gap.Outwards) < -Against * speed) {
            const Vec3 along = Cross(Up, gap.Outwards);
            // On that side of the middle on which the straight way would pass it.
            const Vec3 ahead = Normalized(velocity), fromMiddle = Flat(position - bench.Middle);
            const Vec3 aside = fromMiddle - ahead * Dot(fromMiddle, ahead);
            velocity = along * std::copysign(speed, Dot(aside, along));
        }
        SlideAlong(gap, radius, seconds, velocity);
    }
    return velocity;
}

Vec3 SlideAlongCharacters(const PeopleGrid& people, Entity self, const Vec3& position, float radius, Vec3 velocity,
                          float seconds) {
    constexpr float Reach = 1.5f, SameFloor = 1.5f;
    constexpr float Walks = 0.5f, Stuck = 0.05f;  // m/s
    people.Near(position, Reach, [&](const NpcHashEntityComponent& other) {
        const Vec3 way = position - other.Position;
        if (!other.IsCharacter || other.Entity == self || std::abs(way.y) > SameFloor) return false;
        const Gap gap{NormalizedSafe(Flat(way)), Length(Flat(way)) - other.ColliderRadius};
        const bool walked = Length(velocity) > Walks;
        SlideAlong(gap, radius, seconds, velocity);
        // Who walks straight at somebody would stand before him for ever.
        if (walked && Length(velocity) < Stuck) velocity = Cross(Up, gap.Outwards) * Walks;
        return false;
    });
    return velocity;
}

}  // namespace city
