/*
 * Finds which drivers are about to come onto the ground that a car sweeps while it overtakes, and
 * makes them halt before it. KeepOthersOff() looks at the cars nearby, and MetresTo() follows the
 * way of each one that matters until it meets that ground. The distance found is weighed against
 * the car's braking, and is then written into its obstacle component. Nothing is kept between
 * calls.
 */
#include "city/traffic/wayround/Yielding.h"

#include "city/traffic/Braking.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/FollowRoute.h"

namespace city {

// How far the middle of a car drives until the car comes onto the ground. None: not within sight.
static std::optional<float> MetresTo(const BlockedRoad& road, const SweptGround& ground, const CarHashEntityComponent& car,
                                     float sight) {
    constexpr float Beside = 0.4f, Step = 1;  // metres
    const EntityManager& entities = road.Entities;
    const auto& path = entities.Get<const TrafficPathComponent>(car.Entity);
    Vec3 from = car.Position;
    float driven = 0;
    std::optional<float> found;
    const auto extend = [&](const Vec3& to) {
        const float length = Distance(from, to);
        // Samples each leg from its start: one of 2.5 m at 0, 1 and 2 m. Its end is tested as the
        // start of the next leg.
        for (float along = 0; along < length && driven + along < sight && !found; along += Step)
            if (ground.Reaches(Lerp(from, to, along / length), car.BoundsSize.x / 2 + Beside)) found = driven + along;
        driven += length;
        from = to;
        return !found && driven < sight;
    };
    if (!extend(path.DestinationWayPoint)) return found;
    // A car that changes lanes leaves its route's present path, so its way goes on along the
    // target path.
    if (!entities.IsOn<TrafficChangingLaneEventTag>(car.Entity))
        FollowRoute(road.Graph, path, entities.Get<const TrafficDestinationComponent>(car.Entity), extend);
    else if (const auto* change = entities.TryGet<const TrafficChangeLaneComponent>(car.Entity))
        FollowPath(road.Graph, change->TargetPathGlobalIndex, change->TargetLocalNodeIndex, extend);
    return found;
}

// Whether another car is on the ground already, and drives the same way: it has to get off that.
static bool IsAheadOn(const SweptGround& ground, const LocalTransform& at, const CarHashEntityComponent& other) {
    constexpr float Along = 0.7f;  // a cosine
    // 0.7 allows about 45 degrees between the two headings.
    return Dot(other.Rotation * Forward, at.Forward()) > Along && ground.FindTouch(other, 0);
}

bool KeepOthersOff(const BlockedRoad& road, Entity car, const SweptGround& ground, bool hasSetOut) {
    constexpr float Gap = 1.5f;  // metres
    constexpr float Sight = 90;  // metres: the longest way, and what a fast car behind its end needs to stop
    EntityManager& entities = road.Entities;
    const LocalTransform at = entities.Get<const LocalTransform>(car);
    bool canAllStop = true;
    road.Cars.Near(at.Position, Sight, [&](const CarHashEntityComponent& other) {
        if (other.Entity == car || !IsDriver(road, other.Entity) || IsAheadOn(ground, at, other)) return false;
        const float speed = entities.Get<const SpeedComponent>(other.Entity).Value, half = other.BoundsSize.z / 2;
        const Braking braking(entities.Get<const TrafficSettingsComponent>(other.Entity).BrakePower, road.FrameSeconds);
        // Measured from the car's middle, hence the half length. Whoever is farther off than this
        // needs no order yet.
        const auto metres = MetresTo(road, ground, other, half + 2 * Gap + braking.Horizon(speed));
        if (!metres) return false;
        // From the front bumper: with 20 m found and a half length of 2.25 m, 17.75 m are left to
        // brake in, and the halt is set at 16.25 m. A standing car passes however near it is.
        const bool canStop = HasStopped(speed) || *metres - half > braking.ShortestStop(speed);
        canAllStop &= canStop;
        if (canStop || hasSetOut) {
            TrafficObstacleUtils::KeepBefore({car, ObstacleType::JamCase_1}, *metres - half - Gap,
                                             entities.Edit<TrafficObstacleComponent>(other.Entity));
        }
        return false;
    });
    return canAllStop;
}

}  // namespace city
