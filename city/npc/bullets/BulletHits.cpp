/*
 * Works out what a bullet or a line of sight meets among cars and people, from their outlines in
 * the grids and without the physics engine. Each outline test answers with a share of the way: 0
 * is its start, 1 its end, and more than 1 a miss. Take keeps the smallest share, and so the
 * nearest target. FindCar and FindPerson serve a bullet's way and judge height by its end alone,
 * while FindInSight and FindHiding follow a slanting line down past the top of what stands there.
 */
#include "city/core/Health.h"
#include "city/npc/BulletEntities.h"
#include "city/player/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

constexpr float YBorderOffset = 1;  // metres above and below a car or a person where a bullet still hits them
constexpr float Head = 1.8f;        // metres above the feet

// Where the way enters the car's rectangle on the ground, as a share of it; beyond 1: it does not. The slab method.
float EntryInto(const CarHashEntityComponent& car, const Vec3& from, const Vec3& to) {
    // Turned into the car's own axes, the rectangle lies straight and each axis can be tested by
    // itself.
    const Quat inverse = Conjugate(car.Rotation);
    const Vec3 start = inverse * Flat(from - car.Position), way = inverse * Flat(to - from);
    float entry = 0, exit = 1;
    for (const int axis : {0, 2}) {
        const float half = car.BoundsSize[axis] / 2;
        // The way runs along this axis's sides, and a division by zero would follow. It either
        // lies between them all the way or misses; on the edge is outside.
        if (way[axis] == 0) {
            if (std::abs(start[axis]) >= half) return 2;
            continue;
        }
        // The shares at which the way crosses the two sides. For a car 2 m wide, a start at -3 and
        // a way of 4 give a = 0.5 and b = 1, so it enters halfway.
        const float a = (-half - start[axis]) / way[axis], b = (half - start[axis]) / way[axis];
        entry = std::max(entry, std::min(a, b));
        exit = std::min(exit, std::max(a, b));
    }
    // A way that only touches a corner has entry equal to exit and misses. A mere point keeps 0
    // and 1, and so hits if it lies inside.
    return entry < exit || (entry == exit && way == Zero) ? entry : 2;
}

// The same for a circle around a person.
float EntryInto(const NpcHashEntityComponent& person, const Vec3& from, const Vec3& to) {
    const Vec3 start = Flat(from - person.Position), way = Flat(to - from);
    const float radiusSQ = person.ColliderRadius * person.ColliderRadius, apart = LengthSquared(start) - radiusSQ;
    // The way starts inside the circle or on its edge.
    if (apart <= 0) return 0;
    const float a = LengthSquared(way), b = Dot(start, way);
    const float root = b * b - a * apart;
    // The smaller root of the quadratic for the distance to the centre. From 3 m away, with a way
    // of 4 m straight at a radius of 1 m, a = 16, b = -12, apart = 8 and root = 16, which gives
    // 0.5. If b is not negative, the way does not lead closer.
    return a > 0 && b < 0 && root >= 0 ? (-b - std::sqrt(root)) / a : 2;
}

// A wreck would be cover for one side alone: the police shoot past cars.
bool IsInTheWay(const CarHashEntityComponent& car, FactionType bullet) {
    return car.Health != 0 && CanHit(bullet, car.FactionType);
}

// Who stands on a bridge is not hit from below.
bool IsLevelWith(const auto& upright, float height, float y) {
    // For a person with the feet at 0 and a height of 1.8 m, this is from -1 to 2.8 m.
    return y >= upright.Position.y - YBorderOffset && y <= upright.Position.y + height + YBorderOffset;
}

// What stands upright is met exactly where the line, seen from above, enters its outline below its top.
float EntryInSight(const auto& upright, float top, const BulletWayComponent& sight) {
    // The share of a falling line that is still above the top: from 5 m down to 1 m, with a top at
    // 3 m, it is 0.5. Only the rest is tested against the outline.
    const float above = std::clamp((sight.From.y - top) / (sight.From.y - sight.To.y), 0.0f, 1.0f);
    const float entry = EntryInto(upright, Lerp(sight.From, sight.To, above), sight.To);
    // entry is a share of the rest and is turned back into one of the whole line: with above = 0.5
    // and entry = 0.4 it is 0.7.
    return entry <= 1 ? Lerp(above, 1.0f, entry) : 2;
}

// All whose outline may touch the way.
void ForCarsAlong(const CarGrid& cars, const BulletWayComponent& way, const auto& look) {
    // The grid is searched round the middle of the way. For a way of 10 m and a longest car of 6
    // m, the reach is 5 + 3 = 8 m. No car may be longer than LongestCar, or it could be missed.
    const float reach = Distance(way.From, way.To) / 2 + LongestCar / 2;
    cars.Near((way.From + way.To) / 2.0f, reach, [&](const CarHashEntityComponent& car) {
        look(car);
        return false;
    });
}

// With the share of the line before each car.
void ForCarsInSight(const EntityManager& entities, const BulletWayComponent& sight, const auto& look) {
    const auto* cars = entities.TrySingle<CarHashMap>();
    if (!cars) return;
    ForCarsAlong(*cars->Cars, sight, [&](const CarHashEntityComponent& car) {
        look(car, EntryInSight(car, car.Position.y + car.BoundsSize.y, sight));
    });
}

void Take(BulletHit& nearest, Entity target, float share) {
    // Misses, at 2, never get in. Of two targets at the same share the first one stays.
    if (share <= 1 && share < nearest.Share) nearest = {target, share};
}

}  // namespace

bool IsSpared(const EntityManager& entities, Entity target, const BulletComponent& bullet) {
    // People, and bullets without OnlyCar, are not concerned. If OnlyCar holds an empty entity,
    // every car but those of the police is spared.
    if (!bullet.OnlyCar || target == *bullet.OnlyCar || !target || !entities.Has<CarTag>(target)) return false;
    const auto* type = entities.TryGet<const CarTypeComponent>(target);
    // A car without a type counts as one that is not the police's.
    return !type || type->CarType != CarType::Police;
}

Entity FindCarAimedAt(EntityManager& entities) {
    constexpr float Depth = 0.25f;  // metres: the crosshair lies on the side of the car that it marks
    const auto* cars = entities.TrySingle<CarHashMap>();
    Entity aimedAt;
    Query<const LocalToWorld, On<CrossHairComponent>>(entities).Each([&](const LocalToWorld& crossHair) {
        const Vec3 mark = crossHair.Position;
        if (!cars || mark == CrossHairComponent::OutOfSight) return;
        ForCarsAlong(*cars->Cars, {mark, mark}, [&](CarHashEntityComponent car) {
            // The size is that of the whole car, so each side moves out by 0.25 m. A mark exactly
            // on the side would otherwise count as outside. The car is a copy, so the grid keeps
            // its true size.
            car.BoundsSize += Vec3(2 * Depth, 0, 2 * Depth);
            if (IsLevelWith(car, car.BoundsSize.y, mark.y) && EntryInto(car, mark, mark) <= 1) aimedAt = car.Entity;
        });
    });
    return aimedAt;
}

BulletHit FindCar(const EntityManager& entities, const CarGrid& cars, const BulletWayComponent& way,
                  const BulletComponent& bullet) {
    BulletHit nearest;
    ForCarsAlong(cars, way, [&](const CarHashEntityComponent& car) {
        // Height is checked only where the way ends, so a way has to be short for this to be
        // exact.
        if (!IsInTheWay(car, bullet.FactionType) || !IsLevelWith(car, car.BoundsSize.y, way.To.y)) return;
        const float entry = EntryInto(car, way.From, way.To);
        // A spared car is not taken at all, so one behind it can still be hit.
        if (entry <= 1 && !IsSpared(entities, car.Entity, bullet)) Take(nearest, car.Entity, entry);
    });
    return nearest;
}

BulletHit FindPerson(const EntityManager& entities, const PeopleGrid& people, const BulletWayComponent& way,
                     FactionType bullet) {
    const Vec3 widest(1, 0, 1);  // a person's radius
    BulletHit nearest;
    // People are found by their centre, so the box is widened by the largest radius they may have.
    // A wider person could be missed at its edge.
    people.Around(glm::min(way.From, way.To) - widest, glm::max(way.From, way.To) + widest,
                  [&](const NpcHashEntityComponent& person) {
                      if (!CanHit(bullet, person.FactionType) || !IsLevelWith(person, Head, way.To.y)) return;
                      const float share = EntryInto(person, way.From, way.To);
                      // The dead may still be in the grid, and bullets pass through them.
                      if (share <= 1 && !IsDead(entities, person.Entity)) Take(nearest, person.Entity, share);
                  });
    return nearest;
}

BulletHit FindInSight(const EntityManager& entities, const BulletWayComponent& sight, FactionType bullet, float beside,
                      std::span<const Entity> seenThrough) {
    constexpr float Hat = 0.1f;
    const Vec3 widest(1, 0, 1);  // a person's radius
    BulletHit nearest;
    if (const auto* people = entities.TrySingle<NpcHashMap>()) {
        // The margin of 1 m has to cover a person's radius and beside together.
        const Vec3 low = glm::min(sight.From, sight.To) - widest, high = glm::max(sight.From, sight.To) + widest;
        people->NpcMultiHashMap->Around(low, high, [&](NpcHashEntityComponent person) {
            person.ColliderRadius += beside;
            // beside widens people fully but raises them by 0.1 m at most: with 0.5 the top is at
            // 1.9 m above the feet, not 2.3.
            const float top = person.Position.y + Head + std::min(beside, Hat);
            if (CanHit(bullet, person.FactionType) && !IsDead(entities, person.Entity))
                Take(nearest, person.Entity, EntryInSight(person, top, sight));
        });
    }
    ForCarsInSight(entities, sight, [&](const CarHashEntityComponent& car, float share) {
        // Cars in seenThrough, which can be a list from FindHiding, do not stop the line, so what
        // stands behind them can be found.
        if (IsInTheWay(car, bullet) && std::ranges::find(seenThrough, car.Entity) == seenThrough.end())
            Take(nearest, car.Entity, share);
    });
    return nearest;
}

std::vector<Entity> FindHiding(const EntityManager& entities, const BulletWayComponent& sight) {
    constexpr float Low = 1.9f;  // metres
    std::vector<Entity> hiding;
    ForCarsInSight(entities, sight, [&](const CarHashEntityComponent& car, float share) {
        // Neither health nor faction counts here, so a wreck hides what is behind it as well. The
        // list is in the order of the grid, not by distance.
        if (car.BoundsSize.y > Low && share <= 1) hiding.push_back(car.Entity);
    });
    return hiding;
}

}  // namespace city
