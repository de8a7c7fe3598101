#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/traffic/bodies/SprungDriving.h"
#include "engine/entities/System.h"

namespace city {

struct CarIgnitionStateSystem;

namespace {

// Without a body a car cuts the corners of a hill, and would come back inside the road.
void LiftOntoPath(LocalTransform& at, const TrafficPathComponent& path, float offsetY) {
    constexpr float HighestLift = 1, SteepestPitch = 40 * DegreesToRadians;
    const Vec3 from = path.PreviousDestination, along = NormalizedSafe(path.DestinationWayPoint - from);
    const float lift = from.y + along.y * Dot(at.Position - from, along) + offsetY - at.Position.y;
    if (!(lift > 0 && lift < HighestLift)) return;
    at.Position.y += lift;
    const Vec3 seen = Conjugate(at.Rotation) * along;
    const float pitch = std::atan2(-seen.y, seen.z);
    if (std::abs(pitch) < SteepestPitch) at.Rotation = at.Rotation * AngleAxis(pitch * RadiansToDegrees, Right);
}

// Without a body, a car's nose follows its way with a delay. On wheels the car follows its nose: a long one that got them back
// in a bend would leave that for the next lane.
bool IsLongInBend(const EntityManager& entities, const PathGraph& graph, Entity car, float frameSeconds) {
    constexpr float Standing = 0.5f, Straight = 4 * DegreesToRadians;
    const auto* steering = entities.TryGet<const CustomSteeringData>(car);
    const float length = entities.Get<BoundsComponent>(car).Size.z, speed = entities.Get<SpeedComponent>(car).Value;
    if (!steering || !IsLong(length) || std::abs(speed) < Standing) return false;
    const auto angle = SprungDriving::SteeringAngle(graph,
                                                    {entities.Get<LocalTransform>(car), entities.Get<TrafficPathComponent>(car),
                                                     entities.Get<TrafficDestinationComponent>(car), *steering, length, speed},
                                                    frameSeconds);
    return std::abs(angle.value_or(0)) > Straight;
}

}  // namespace

// Gives a car that comes into view its body back, on the road and at the speed that it has.
struct RevertTrafficCulledPhysicsSystem : System {
    BodiesToRevert<On<TrafficTag, CustomCullPhysicsTag>> cars_;
    MaybeSingleton<PathGraph> graph_;
    MaybeSetting<CityLayoutReference> city_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity car : cars_.Snapshot()) {
            if (graph_ && IsLongInBend(entities, *graph_, car, Time().Delta)) continue;
            LocalTransform& at = entities.Edit<LocalTransform>(car);
            if (city_ && city_->Terrain) {  // on hills, the car was seen on its wheels
                const LocalToWorld& seen = entities.Get<LocalToWorld>(car);
                at = {seen.Position, seen.Rotation, at.Scale};
            } else
                LiftOntoPath(at, entities.Get<TrafficPathComponent>(car), entities.Get<TrafficSettingsComponent>(car).OffsetY);
            VehiclePhysics::Restart(entities, car, static_cast<float>(Time().Elapsed));
            RevertBody(entities, car);
        }
    }
};
SYSTEM(RevertTrafficCulledPhysicsSystem).In<MainThreadEventGroup>().After<CarIgnitionStateSystem>();

}  // namespace city
