#include "city/core/CullPhysics.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/traffic/Components.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

// The place of a car whose four outer wheels touch the ground. None while it falls, or lies on its side.
std::optional<RigidTransform> OnItsWheels(const CityLayout& city, const LocalTransform& car, const Vec3& size, float offsetY) {
    constexpr float ToAxle = 0.3f, ToWheel = 0.42f;  // from the middle, as shares of its length and width
    constexpr float HighestGap = 1, LeastUpright = 0.7f;
    if ((car.Rotation * Up).y < LeastUpright) return std::nullopt;
    const Vec3 middle = car.Position - Up * offsetY, ahead = car.Forward() * (ToAxle * size.z),
               aside = car.Rotation * Right * (ToWheel * size.x);
    const auto groundAt = [&](const Vec3& wheel) { return Vec3(wheel.x, city.HeightUnder(wheel), wheel.z); };
    const Vec3 frontLeft = groundAt(middle + ahead - aside), frontRight = groundAt(middle + ahead + aside),
               rearLeft = groundAt(middle - ahead - aside), rearRight = groundAt(middle - ahead + aside);
    const Vec3 ground = (frontLeft + frontRight + rearLeft + rearRight) * 0.25f;
    if (std::abs(ground.y - middle.y) > HighestGap) return std::nullopt;
    const Vec3 forward = frontLeft + frontRight - rearLeft - rearRight, right = frontRight + rearRight - frontLeft - rearLeft;
    return RigidTransform{ground + Up * offsetY, LookRotation(forward, Cross(forward, right))};
}

}  // namespace

// Where a slope changes, the straight way from waypoint to waypoint leads through the ground or the air, and a simple body
// rests on its box. So what others see, the place in the world, is that of a car on its wheels, and a driven body follows it.
struct TrafficWheelsOnHillsSystem : System {
    Query<LocalToWorld, const LocalTransform, const BoundsComponent, const TrafficSettingsComponent,
          Maybe<const PhysicsWorldIndex>, Maybe<const TrafficCustomPhysicsTag>, Maybe<const SceneAdapterComponent>,
          Maybe<const TrafficSceneMovementDisabled>, On<TrafficTag, AliveTag>, Changed<LocalTransform>>
        cars_;
    LiveBodies<LocalTransform, const LocalToWorld, const TrafficMovementComponent, On<TrafficTag, HasDriverTag, AliveTag>,
               Absent<TrafficCustomPhysicsTag>, Absent<TrafficCustomLocomotion>, NotOn<TrafficSkiddingTag>>
        simpleBodies_;
    MaybeSetting<CityLayoutReference> city_;

    void OnUpdate() override {
        if (!city_ || !city_->Terrain) return;
        cars_.Parallel([&](LocalToWorld& seen, const LocalTransform& at, const BoundsComponent& bounds,
                           const TrafficSettingsComponent& settings, const PhysicsWorldIndex* body,
                           const TrafficCustomPhysicsTag* sprung, const SceneAdapterComponent* hull,
                           const TrafficSceneMovementDisabled* resting) {
            if ((sprung && IsLiveBody(body)) || IsLedByHull(hull, resting)) return;  // its springs do that
            if (const auto place = OnItsWheels(*city_, at, bounds.Size, settings.OffsetY))
                seen = {place->Position, place->Rotation, seen.Scale};
        });
        // Shots and other cars meet the body where one sees the car. One that stands is only turned: it would lose its grip on
        // the slope.
        simpleBodies_.Parallel([](LocalTransform& body, const LocalToWorld& seen, const TrafficMovementComponent& movement) {
            body.Rotation = seen.Rotation;
            if (movement.LinearVelocity != Zero) body.Position = seen.Position;
        });
    }
};
SYSTEM(TrafficWheelsOnHillsSystem).In<TransformPhase>().Last().WithWorld();

}  // namespace city
