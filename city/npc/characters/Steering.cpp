#include "city/npc/Steering.h"

#include "city/core/Health.h"
#include "city/utility/VectorExtensions.h"
#include "city/vehicles/CarFootprint.h"
#include "engine/entities/Transforms.h"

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

constexpr float StepAway = 1, LeapAway = 2.5f;  // m/s

// Keeps a velocity from leading nearer than the radius. Somebody who stands nearer steps away.
void SlideAlong(const Gap& gap, float radius, float seconds, Vec3& velocity, float pace = StepAway) {
    const float least = std::min((radius - gap.Distance) / seconds, pace), leaving = Dot(velocity, gap.Outwards);
    if (leaving < least) velocity += gap.Outwards * (least - leaving);
}

}  // namespace

Vec3 StepApart(const Vec3& other, const Vec3& place, float room) {
    const Vec3 way = Flat(place - other);
    const float distance = Length(way);
    return distance > 0 && distance < room ? way * (1 / distance - 1 / room) : Zero;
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

Vec3 WayOutOfCars(const EntityManager& entities, const CarGrid& cars, const Vec3& position, float radius) {
    constexpr int Passes = 2;  // the way out of one car may lead into the next
    Vec3 way = Zero;
    for (int pass = 0; pass < Passes; ++pass) {
        cars.Near(position, CarReach, [&](const CarHashEntityComponent& car) {
            const auto* now = entities.TryGet<const LocalToWorld>(car.Entity);
            if (!now) return false;
            const Gap gap = GapTo(now->Position, now->Rotation, car.BoundsSize, position + way);
            if (gap.Distance < radius) way += gap.Outwards * (radius - gap.Distance);
            return false;
        });
    }
    return way;
}

namespace {

Gap GapTo(const StandingProp& prop, const Vec3& position) {
    constexpr float ToTheChest = 1.5f;
    return GapTo(prop.Position, prop.Rotation, {prop.Size.x, ToTheChest, prop.Size.z}, position);
}

// On which side somebody gets past a prop that he walks against: where his straight way would pass the prop's middle.
Vec3 SideToPass(const StandingProp& prop, const Gap& gap, const Vec3& position, const Vec3& velocity) {
    constexpr float Square = 0.99f;  // a cosine
    // Behind many a bench stands a wall.
    if (prop.HasSeats && std::abs(Dot(gap.Outwards, prop.Rotation * Right)) > Square) return prop.Rotation * Forward;
    const Vec3 fromMiddle = Flat(position - prop.Position), ahead = NormalizedSafe(velocity);
    return fromMiddle - ahead * Dot(fromMiddle, ahead);
}

// Somebody who comes nearer than `room` to a side that is at most so wide goes along it.
Vec3 PastProps(const PropGrid& props, const Vec3& position, float radius, Vec3 velocity, float seconds, float room,
               float widest) {
    constexpr float Reach = 3;                        // metres from its middle
    constexpr float Against = 0.5f, Diagonal = 0.7f;  // cosines
    props.Near(position, Reach, [&](const StandingProp& prop) {
        const Gap gap = GapTo(prop, position);
        const bool isAtEnd = std::abs(Dot(gap.Outwards, prop.Rotation * Right)) > Diagonal;
        const float speed = Length(velocity), width = isAtEnd ? prop.Size.z : prop.Size.x;
        if (gap.Distance < radius + room && width <= widest && Dot(velocity, gap.Outwards) < -Against * speed) {
            const Vec3 along = Cross(Up, gap.Outwards);
            velocity = along * std::copysign(speed, Dot(SideToPass(prop, gap, position, velocity), along));
        }
        SlideAlong(gap, radius, seconds, velocity);
        return false;
    });
    return velocity;
}

}  // namespace

Vec3 SlideAlongProps(const PropGrid& props, const Vec3& position, float radius, Vec3 velocity, float seconds) {
    constexpr float Touch = 0.05f, Narrow = 0.7f;  // metres
    return PastProps(props, position, radius, velocity, seconds, Touch, Narrow);
}

Vec3 WalkRoundProps(const PropGrid& props, const Vec3& position, float radius, Vec3 velocity, float seconds) {
    constexpr float Room = 0.2f;  // metres
    return PastProps(props, position, radius, velocity, seconds, Room, INFINITY);
}

Vec3 SlideAlongPeople(const PeopleGrid& people, Entity self, const Vec3& position, float radius, Vec3 velocity, float seconds,
                      bool alongCharacters) {
    constexpr float Reach = 1.5f, SameFloor = 1.5f;
    constexpr float Walks = 0.5f, Stuck = 0.05f;  // m/s
    people.Near(position, Reach, [&](const NpcHashEntityComponent& other) {
        const Vec3 way = position - other.Position;
        const bool isInTheWay = other.Sits || (alongCharacters && other.IsCharacter && other.Entity != self);
        if (!isInTheWay || std::abs(way.y) > SameFloor) return false;
        const Gap gap{NormalizedSafe(Flat(way)), Length(Flat(way)) - other.ColliderRadius};
        const bool walked = Length(velocity) > Walks;
        SlideAlong(gap, radius, seconds, velocity);
        // Else two characters who walk straight at each other would stand there for ever.
        if (walked && Length(velocity) < Stuck) velocity = Cross(Up, gap.Outwards) * Walks;
        return false;
    });
    return velocity;
}

Vec3 ThroughPedestrians(const EntityManager& entities, const PeopleGrid& people, const Vec3& position, float radius,
                        const Vec3& way, float runningSpeed) {
    constexpr float Reach = 3, SameFloor = 1.5f, Elbow = 0.3f;  // metres
    constexpr float Flight = 2;                                 // m/s
    constexpr float Soon = 0.5f;                                // seconds
    constexpr float Walk = 0.5f, MostAside = 0.4f;              // shares of a run, and of the way
    if (way == Zero) return way;
    float crowd = 0, most = 0, soonest = INFINITY;
    Vec3 aside = Zero;
    people.Near(position, Reach, [&](const NpcHashEntityComponent& other) {
        const Vec3 off = other.Position - position, approach = way * runningSpeed - other.Velocity;
        if (other.IsCharacter || other.Sits || std::abs(off.y) > SameFloor || Length(other.Velocity) > Flight) return false;
        const float speedSQ = LengthSquared(approach), seconds = speedSQ > 0 ? Dot(off, approach) / speedSQ : 0;
        const Vec3 nearest = Flat(off) - approach * seconds;
        const float missing = radius + other.ColliderRadius - Length(nearest);
        if (seconds <= 0 || seconds > Soon || missing <= -Elbow || IsDead(entities, other.Entity)) return false;
        const float hindrance = (missing + Elbow) * (1 - seconds / Soon);
        crowd += hindrance;
        most = std::max(most, hindrance);
        if (missing > 0 && seconds < soonest) {
            soonest = seconds;
            aside = -NormalizedSafe(nearest) * std::min(missing / (seconds * runningSpeed), MostAside);
        }
        return false;
    });
    const float wanted = Length(way), pace = 1 - (crowd - most);  // one alone slows nobody
    const float length = std::min(wanted, std::max(wanted * pace, Walk));
    return VectorExtensions::Capped(way * (length / wanted) + aside * length, length);
}

}  // namespace city
