/*
 * Tests others against the ground that a car's box covers along rehearsed poses, and holds drivers
 * back from it. FindOnSweptGround comes first, since KeepOthersOff uses the cars it found to tell
 * who has to get off the ground from who has to stay away. MetresTo follows a driver's own way up
 * to the ground, and that distance against his braking decides whether he can stop. Before the car
 * has set out, one who can't is a reason not to go; afterwards he is held all the same.
 */
#include "city/traffic/wayround/WayRoundSweep.h"

#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/FollowRoute.h"
#include "city/vehicles/CarFootprint.h"

namespace city {

// The bounds begin inverted, at plus and minus infinity, so the first pose sets them. Half the
// length is added on each axis, however the car is turned: 5 m long at x = 10, it spans 7.5 to
// 12.5. The loop needs poses_, since poses has been moved from.
SweptGround::SweptGround(std::vector<LocalTransform> poses, const Vec3& size) : poses_(std::move(poses)), size_(size) {
    for (const LocalTransform& pose : poses_) {
        low_ = glm::min(low_, pose.Position - size_.z / 2);
        high_ = glm::max(high_, pose.Position + size_.z / 2);
    }
}

SweptGround::SweptGround(const WayRoundRoad& road, Entity car, const LongWay& way)
    : SweptGround(RehearseWay(road, car, way), road.SizeOf(car)) {}

// No value means either that the car gets by, or that it overlaps the other one from the start.
// There has to be at least one pose.
std::optional<float> SweptGround::FindTouch(const CarHashEntityComponent& other, float berth) const {
    constexpr float Least = 0.01f;
    const ObstacleLayout theirs(other.Position, other.Rotation, other.BoundsSize * 0.5f);
    const auto touches = [&](const LocalTransform& pose) {
        return ObstacleLayout(pose.Position, pose.Rotation, size_ * 0.5f, berth).Intersects(theirs);
    };
    while (berth > Least && touches(poses_.front())) berth /= 2;  // it comes no nearer than half of what there is now
    // By now a berth of 0.04 may have shrunk to 0.02 and then 0.01. Whoever is still touched with
    // that is left out, or the car could never drive off from him.
    if (touches(poses_.front())) return std::nullopt;
    float driven = 0;
    for (size_t i = 1; i < poses_.size(); ++i) {
        // The step to this pose is not added yet, so the result leads to the last clear pose: with
        // poses 0.3 m apart and a touch at index 4, it is 0.9.
        if (touches(poses_[i])) return driven;
        driven += Distance(poses_[i].Position, poses_[i - 1].Position);
    }
    return std::nullopt;
}

bool SweptGround::Reaches(const Vec3& place, float metres) const {
    constexpr size_t Every = 3;  // pose, which is less than a metre
    // The bounds rule out far places before any pose is looked at. Only x and z are compared.
    if (place.x < low_.x - metres || place.z < low_.z - metres || place.x > high_.x + metres || place.z > high_.z + metres)
        return false;
    for (size_t i = 0; i < poses_.size(); i += Every) {
        // Seen from the car, the place needs comparing with just half the width and half the
        // length, whichever way the pose is turned.
        const Vec3 offset = glm::abs(Conjugate(poses_[i].Rotation) * Flat(place - poses_[i].Position));
        if (offset.x < size_.x / 2 + metres && offset.z < size_.z / 2 + metres) return true;
    }
    return false;
}

// Metres that a car keeps from all others at least. On springs of its own, it keeps to its way less exactly.
static float BerthOf(const WayRoundRoad& road, Entity car, bool hasSetOut) {
    const bool hasSprings = road.Entities.Has<TrafficCustomPhysicsTag>(car);
    // This gives 0.04 m before setting out and 0.02 after, or 0.2 and 0.1 with springs. With the
    // smaller one, somebody who was just clear at the start is not counted as touched after a
    // slight drift.
    return (hasSetOut ? 0.02f : 0.04f) * (hasSprings ? 5 : 1);
}

OnSweptGround FindOnSweptGround(const WayRoundRoad& road, Entity car, const SweptGround& ground, bool hasSetOut) {
    OnSweptGround found;
    // Half the diagonal of the bounds, taken from their middle, covers them whole. CarReach is
    // added because others are looked up by position, while their boxes extend beyond it.
    const float berth = BerthOf(road, car, hasSetOut), reach = Length(ground.High() - ground.Low()) / 2 + CarReach;
    road.AllCars.Near((ground.Low() + ground.High()) * 0.5f, reach, [&](const CarHashEntityComponent& other) {
        const auto metres = other.Entity == car ? std::nullopt : ground.FindTouch(other, berth);
        if (!metres) return false;
        found.Metres = std::min(found.Metres, *metres);
        // Whoever has no SpeedComponent counts as standing.
        found.IsSomebodyStanding |= !road.Entities.Has<SpeedComponent>(other.Entity) || road.HasStopped(other.Entity);
        found.Cars.push_back(other.Entity);
        return false;
    });
    return found;
}

// The metres that somebody's middle drives until he comes to the swept ground, as far as he can see.
static std::optional<float> MetresTo(const WayRoundRoad& road, const SweptGround& ground, Entity car, float sight) {
    constexpr float Berth = 0.4f, Step = 1;  // metres
    const EntityManager& entities = road.Entities;
    const auto& path = entities.Get<const TrafficPathComponent>(car);
    const float reach = road.SizeOf(car).x / 2 + Berth;
    Vec3 from = entities.Get<const LocalTransform>(car).Position;
    float driven = 0;
    std::optional<float> found;
    // Takes the way one straight leg at a time and tests a point on each metre of it. It returns
    // false once the ground is found or sight is used up. With 10 m behind it, a hit 3 m into the
    // next leg gives 13.
    const auto extend = [&](const Vec3& to) {
        const float length = Distance(from, to);
        for (float along = 0; along < length && driven + along < sight && !found; along += Step)
            if (ground.Reaches(Lerp(from, to, along / length), reach)) found = driven + along;
        driven += length;
        from = to;
        return !found && driven < sight;
    };
    if (!extend(path.DestinationWayPoint)) return found;
    // Whoever is changing lanes has left his route for now, so the legs come from his way round or
    // his lane change instead. With neither, the look ahead ends at his next way point.
    if (!entities.IsOn<TrafficChangingLaneEventTag>(car)) {
        FollowRoute(road.Graph, path, entities.Get<const TrafficDestinationComponent>(car), extend);
    } else if (const auto* round = entities.TryGet<const TrafficWayRoundComponent>(car)) {
        FollowWayRound(*round, extend);
    } else if (const auto* change = entities.TryGet<const TrafficChangeLaneComponent>(car)) {
        FollowPath(road.Graph, change->TargetPathGlobalIndex, change->TargetLocalNodeIndex, extend);
    }
    return found;
}

// Whether somebody is about to change lanes, and still in his own. Once the car has come, it may stand where he would drive.
static bool CanStayInLane(const WayRoundRoad& road, Entity car) {
    constexpr float Aside = 0.5f;  // metres
    const Vec3& position = road.At(car).Position;
    return road.Entities.IsOn<TrafficChangingLaneEventTag>(car) && road.ChoosesItsWay(car) && !road.IsOnWay(car) &&
           Distance(road.Graph.GetClosestPoint(road.PathOf(car), position), position) < Aside;
}

bool KeepOthersOff(const WayRoundRoad& road, Entity car, const SweptGround& ground, const OnSweptGround& inWay,
                   bool hasSetOut) {
    constexpr float Sight = 60, Gap = 1.5f, Beside = 1.5f;  // metres
    const LocalTransform at = road.At(car);
    bool canAllStop = true;
    road.AllCars.Near(at.Position, Sight, [&](const CarHashEntityComponent& other) {
        const auto* settings = road.Entities.TryGet<const TrafficSettingsComponent>(other.Entity);
        const bool drives = settings && road.Entities.Has<HasDriverTag>(other.Entity) && !road.FindLeft(other.Entity) &&
                            road.Graph.Exist(road.PathOf(other.Entity));
        // Whoever stands on that ground has to get off it, unless he would only come nearer.
        const bool comesTowards = Dot(other.Rotation * Forward, at.Forward()) < 0;
        const bool getsOff = !comesTowards && std::ranges::count(inWay.Cars, other.Entity) > 0;
        if (other.Entity == car || !drives || getsOff) return false;
        const Vec3 offset = Conjugate(at.Rotation) * (other.Position - at.Position);
        // Who comes up on another lane does not follow it, though it may stand aslant before his nose.
        const int own = road.PathOf(car), theirs = road.PathOf(other.Entity);
        // One on a path connected to the car's own counts as in its lane too, as where the street
        // goes on in another piece.
        const bool isInLane = theirs == own || std::ranges::count(road.Graph.GetConnectedByPaths(own), theirs) > 0;
        const bool isNextInQueue =
            isInLane && offset.z < 0 && std::abs(offset.x) < Beside && Dot(other.Rotation * Forward, at.Forward()) > 0;
        if (isNextInQueue) return false;
        const float speed = road.Entities.Get<const SpeedComponent>(other.Entity).Value, half = other.BoundsSize.z / 2;
        const Braking braking(settings->BrakePower, road.Frame);
        // The way is measured from his middle, so half his length is added to what he needs for
        // braking and twice the gap.
        const auto metres = MetresTo(road, ground, other.Entity, half + 2 * Gap + braking.Horizon(speed));
        if (!metres) return false;
        // From here on his nose counts: 12 m for the middle of a 4 m car leave 10, and with the
        // gap he is held after 8.5.
        const float toGround = *metres - half;
        const bool canStop = speed <= Creeping || toGround > braking.ShortestStop(speed);
        // One who can't stop gets no limit while the car still stands, since it will not set out
        // in front of him.
        if (canStop || hasSetOut) {
            if (CanStayInLane(road, other.Entity)) TrafficChangeLaneUtils::KeepToPath(road.Entities, other.Entity);
            TrafficObstacleUtils::KeepBefore({car, ObstacleType::JamCase_1}, toGround - Gap,
                                             road.Entities.Edit<TrafficObstacleComponent>(other.Entity));
        }
        // The search goes on after somebody who can't stop, so the others are held even when the
        // result is false.
        canAllStop &= canStop;
        return false;
    });
    return canAllStop || hasSetOut;
}

}  // namespace city
