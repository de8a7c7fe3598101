#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/vehicles/HullAdapters.h"
#include "city/vehicles/InteractCarUtils.h"
#include "engine/entities/System.h"

namespace city {

struct CarSimpleWheelSystem;
struct TrafficPhysicsMovementSystem;
struct TrafficProcessMovementDataSystem;
struct TrafficSimpleMovementSystem;

namespace {

float DegreesBetween(const Quat& one, const Quat& other) {
    return 2 * std::acos(std::min(std::abs(Dot(one, other)), 1.0f)) * RadiansToDegrees;
}

// One step of an exponential approach. True when the car is near enough: where it need not be exact, it still has to stand
// inside its place, for there may be cars in those beside.
bool Align(const TrafficParkingConfig& config, LocalTransform& car, const RigidTransform& place, float seconds) {
    constexpr float RoughAngle = 4, RoughDistanceSQ = 0.4f * 0.4f;
    car.Rotation = Slerp(car.Rotation, place.Rotation, std::min(config.RotationSpeed * seconds, 1.0f));
    car.Position = Lerp(car.Position, place.Position, std::min(config.MovementSpeed * seconds, 1.0f));
    const bool isExact = config.AligmentAtNode && config.PrecisePosition;
    return DistanceSquared(car.Position, place.Position) <= (isExact ? config.AchieveDistanceSQ : RoughDistanceSQ) &&
           DegreesBetween(car.Rotation, place.Rotation) < (config.AligmentAtNode ? config.CompleteAngle : RoughAngle);
}

// Height and tilt of a body are for the ground to say: on its springs it might never meet those of the node. So it moves along
// the slope that it stands on.
RigidTransform AimOfBody(const LocalTransform& car, const LocalToWorld& node) {
    const Vec3 up = car.Rotation * Up, way = Flat(node.Position - car.Position);
    const float rise = -Dot(way, up) / std::max(up.y, 0.5f);
    return {car.Position + way + Up * rise, LookRotation(node.Forward() - up * Dot(node.Forward(), up), up)};
}

}  // namespace

// Eases a car into its parking place or stop, in place of the step that was planned for it.
struct TrafficAlignmentAtNodeSystem : System {
    Query<LocalTransform, TrafficMovementComponent, SpeedComponent, const TrafficSettingsComponent,
          Maybe<const PhysicsWorldIndex>, Maybe<const CarEntityAdapterLink>, Maybe<const TrafficSceneMovementDisabled>,
          On<TrafficAccurateAligmentCustomMovementTag>>
        cars_{Required};
    Setting<TrafficParkingConfigReference> config_;
    MaybeSetting<CarStopEngineConfigReference> engine_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        CommandBuffer& commands = Commands(CommandPoint::EndSimulation);
        cars_.Each([&](Entity car, LocalTransform& at, TrafficMovementComponent& movement, SpeedComponent& speed,
                       const TrafficSettingsComponent& settings, const PhysicsWorldIndex* body,
                       const CarEntityAdapterLink* hull, const TrafficSceneMovementDisabled* resting) {
            if (!entities.IsOn<AliveTag>(car)) return commands.Remove<TrafficAccurateAligmentCustomMovementTag>(car);
            const Entity place = TrafficPlaces::PlaceOf(entities, car);
            if (!TrafficPlaces::Holds(entities, car, place)) return Finish(commands, car, /*parks=*/false);

            TrafficPlaces::HoldStill(entities, car);
            const LocalToWorld& node = entities.Get<LocalToWorld>(place);
            CarEntityAdapter* leading = hull && !resting ? hull->Adapter.Get() : nullptr;
            const RigidTransform aim = leading || IsLiveBody(body)
                                           ? AimOfBody(at, node)
                                           : RigidTransform{node.Position + Up * settings.OffsetY, node.Rotation};
            const Vec3 before = at.Position;
            if (Align(*config_, at, aim, Time().Delta)) {
                Finish(commands, car,
                       entities.Get<TrafficNodeSettingsComponent>(place).TrafficNodeType == TrafficNodeType::Parking);
            } else speed.Value = Dot(at.Position - before, at.Forward()) / Time().Delta;  // its wheels roll along
            movement.CurrentCalculatedRotation = at.Rotation;
            if (leading) leading->MoveTo(at.Position, at.Rotation);
        });
    }

    // An engine that is being stopped hands the car on when it is silent.
    void Finish(CommandBuffer& commands, Entity car, bool parks) const {
        commands.Remove<TrafficAccurateAligmentCustomMovementTag>(car);
        if (parks && engine_ && engine_->HasStopEngine && Entities().IsOn<InViewOfCameraTag>(car))
            InteractCarUtils::StopEngine(commands, car, /*removeDriverAfter=*/false);
        else commands.Switch<TrafficEnteredTriggerNodeTag>(car, true);
    }
};
SYSTEM(TrafficAlignmentAtNodeSystem)
    .In<TrafficFixedUpdateGroup>()
    .After<TrafficProcessMovementDataSystem, CarSimpleWheelSystem>()
    .Before<TrafficSimpleMovementSystem, TrafficPhysicsMovementSystem>();

}  // namespace city
