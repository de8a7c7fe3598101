// Carries poses between entities and their hulls at the start of each simulation. The side that has physics leads.
#include "city/core/Groups.h"
#include "city/traffic/hulls/HullDriver.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

bool Leads(const PhysicsHybridEntityAdapter& hull) { return hull.CurrentPhysicsState() == PhysicsState::FullEnabled; }

// Exponential smoothing: the hull trails by the way of a tenth of a second.
void Follow(SceneAdapterComponent& shown, const LocalTransform& entity, float seconds) {
    constexpr float InterpolateSpeed = 10;
    const float share = shown.Synced && shown.Interpolate ? std::min(seconds * InterpolateSpeed, 1.0f) : 1;
    shown.Position = share < 1 ? Lerp(shown.Position, entity.Position, share) : entity.Position;
    shown.Rotation = share < 1 ? Slerp(shown.Rotation, entity.Rotation, share) : entity.Rotation;
    shown.Synced = true;
}

// A hull whose state is not decided yet follows, too. It would else take its entity back to where that appeared.
void SyncPose(const PhysicsHybridEntityAdapter& hull, LocalTransform& entity, SceneAdapterComponent& shown, float seconds) {
    SceneObject& object = hull.Owner();
    if (Leads(hull)) {
        entity.Position = object.Position();
        entity.Rotation = object.Rotation();
        shown.Synced = false;
    } else {
        Follow(shown, entity, seconds);
        object.SetPositionAndRotation(shown.Position, shown.Rotation);
    }
}

// Visits entities outside a loop: the scripts of a hull wake up when its state changes, and may change any entity.
template <typename Link, typename Visit>
void ForHulls(EntityManager& entities, const std::vector<Entity>& linked, const Visit& visit) {
    for (const Entity entity : linked)
        if (const Link* link = entities.TryGet<Link>(entity); link && link->Adapter) visit(entity, *link->Adapter);
}

// False when the entity is gone afterwards.
bool SyncAndCull(EntityManager& entities, Entity entity, PhysicsHybridEntityAdapter& hull, float seconds) {
    const auto sync = [&] {
        SyncPose(hull, entities.Edit<LocalTransform>(entity), entities.Edit<SceneAdapterComponent>(entity), seconds);
    };
    sync();
    if (!hull.CheckCullState()) return true;
    if (!entities.Has<SceneAdapterComponent>(entity)) return false;
    if (Leads(hull)) sync();
    return true;
}

}  // namespace

struct TrafficHybridSceneSyncSystem : System {
    Query<On<CarEntityAdapterLink, SceneAdapterComponent, LocalTransform, CullStateComponent>,
          On<VehicleInputReader, SpeedComponent, VelocityComponent>>
        cars_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        ForHulls<CarEntityAdapterLink>(entities, cars_.Snapshot(), [&](Entity car, CarEntityAdapter& hull) {
            if (Leads(hull)) TakeVelocity(car, hull);
            if (SyncAndCull(entities, car, hull, Time().Delta) && Leads(hull)) hull.UpdateInput(InputFor(car, hull));
        });
    }

    void TakeVelocity(Entity car, const CarEntityAdapter& hull) const {
        const Vec3 velocity = hull.Velocity();
        Entities().Set(car, VelocityComponent{velocity});
        Entities().Edit<SpeedComponent>(car).Value = Length(velocity);
    }

    // Another controller, and a car that traffic does not drive, get the input as it is.
    VehicleInputReader InputFor(Entity car, const CarEntityAdapter& adapter) const {
        const EntityManager& entities = Entities();
        const VehicleInputReader& wanted = entities.Get<VehicleInputReader>(car);
        const auto* arcade = adapter.Owner().Get<ArcadeVehicleController>();
        const auto* path = entities.TryGet<TrafficPathComponent>(car);
        if (!arcade || !path) return wanted;

        const HullDriver::Hull hull{arcade->Speed() * static_cast<float>(arcade->Direction()), arcade->FullAcceleration(),
                                    arcade->m_SteerAngle * DegreesToRadians, arcade->AxleOffset(/*steering=*/true),
                                    arcade->AxleOffset(/*steering=*/false)};
        VehicleInputReader input = HullDriver::Pedals(hull, wanted, entities.Get<TrafficSettingsComponent>(car),
                                                      entities.Get<SpeedComponent>(car).CurrentLimit, Time().Delta);
        if (entities.Has<HasDriverTag>(car) && entities.IsOn<AliveTag>(car))
            input.SteeringInput = HullDriver::Steering(hull, adapter.Owner().ToLocal(path->DestinationWayPoint),
                                                       path->PathDirection == PathForwardType::Backward);
        return input;
    }
};

// For the heads of trains, and whatever else has a hull that nobody steers.
struct TrainHybridSceneSyncSystem : System {
    Query<On<PhysicsHybridEntityAdapterLink, SceneAdapterComponent, LocalTransform, CullStateComponent>> heads_{Required};

    void OnUpdate() override {
        ForHulls<PhysicsHybridEntityAdapterLink>(
            Entities(), heads_.Snapshot(),
            [&](Entity head, PhysicsHybridEntityAdapter& hull) { SyncAndCull(Entities(), head, hull, Time().Delta); });
    }
};

// Wagons have no cull state: their hulls switch with that of the head.
struct TrainWagonHybridSceneSyncSystem : System {
    Query<const PhysicsHybridEntityAdapterLink, LocalTransform, SceneAdapterComponent, Absent<CullStateComponent>> wagons_{
        Required};

    void OnUpdate() override {
        wagons_.Each([&](const PhysicsHybridEntityAdapterLink& link, LocalTransform& at, SceneAdapterComponent& shown) {
            if (link.Adapter) SyncPose(*link.Adapter, at, shown, Time().Delta);
        });
    }
};

SYSTEM(TrafficHybridSceneSyncSystem).In<SceneSyncGroup>();
SYSTEM(TrainHybridSceneSyncSystem).In<SceneSyncGroup>();
SYSTEM(TrainWagonHybridSceneSyncSystem).In<SceneSyncGroup>().After<TrainHybridSceneSyncSystem>();

}  // namespace city
