// Carries poses between entities and their hulls at the start of each simulation. The side that has physics leads.
#include "city/core/Groups.h"
#include "city/traffic/driving/TrafficMovement.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/RigidBody.h"

namespace city {

namespace {

bool Leads(const PhysicsHybridEntityAdapter& hull) { return hull.CurrentPhysicsState() == PhysicsState::FullEnabled; }

constexpr float TrailSeconds = 0.1f;

// Exponential smoothing: the hull trails by the way of a tenth of a second.
void Follow(SceneAdapterComponent& shown, const LocalToWorld& entity, float seconds) {
    const float share = shown.Synced && shown.Interpolate ? std::min(seconds / TrailSeconds, 1.0f) : 1;
    shown.Position = share < 1 ? Lerp(shown.Position, entity.Position, share) : entity.Position;
    shown.Rotation = share < 1 ? Slerp(shown.Rotation, entity.Rotation, share) : entity.Rotation;
    shown.Synced = true;
}

// A hull whose state is not decided yet follows, too. Else it would take its entity back to where the car appeared.
void SyncPose(const PhysicsHybridEntityAdapter& hull, LocalTransform& entity, const LocalToWorld& seen,
              SceneAdapterComponent& shown, float seconds) {
    SceneObject& object = hull.Owner();
    if (Leads(hull)) {
        entity.Position = object.Position();
        entity.Rotation = object.Rotation();
        shown.Synced = false;
    } else {
        Follow(shown, seen, seconds);
        object.SetPositionAndRotation(shown.Position, shown.Rotation);
    }
}

// Visits entities outside a loop: the scripts of a hull wake up when its state changes, and may change any entity.
template <typename Link, typename Visit>
void ForHulls(EntityManager& entities, const std::vector<Entity>& linked, const Visit& visit) {
    for (const Entity entity : linked)
        if (const Link* link = entities.TryGet<Link>(entity); link && link->Adapter) visit(entity, *link->Adapter);
}

void SyncAndCull(EntityManager& entities, Entity entity, PhysicsHybridEntityAdapter& hull, float seconds,
                 bool keepsState = false) {
    const auto sync = [&] {
        SyncPose(hull, entities.Edit<LocalTransform>(entity), entities.Get<LocalToWorld>(entity),
                 entities.Edit<SceneAdapterComponent>(entity), seconds);
    };
    sync();
    if (!keepsState && hull.CheckCullState() && entities.Has<SceneAdapterComponent>(entity) && Leads(hull)) sync();
}

}  // namespace

struct TrafficHybridSceneSyncSystem : System {
    Query<On<CarEntityAdapterLink, SceneAdapterComponent, LocalTransform, CullStateComponent>,
          On<SpeedComponent, VelocityComponent>>
        cars_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        ForHulls<CarEntityAdapterLink>(entities, cars_.Snapshot(), [&](Entity car, CarEntityAdapter& hull) {
            const bool led = Leads(hull);
            if (led) TakeVelocity(car, hull);
            const Quat shown = hull.Owner().Rotation(), heading = entities.Get<LocalTransform>(car).Rotation;
            // Wheels come on straight. A car that was backing out of a parking place would swing into the next lane.
            const bool backsOut = !led && entities.Get<SpeedComponent>(car).Value < 0;
            SyncAndCull(entities, car, hull, Time().Delta, /*keepsState=*/backsOut);
            // A body comes on without spin. A bus in the middle of a bend would swing into the next lane.
            if (!led && Leads(hull))
                hull.rb->SetAngularVelocity(TrafficMovement::TurnBetween(shown, heading, std::max(TrailSeconds, Time().Delta)));
        });
    }

    void TakeVelocity(Entity car, const CarEntityAdapter& hull) const {
        const Vec3 velocity = hull.Velocity();
        Entities().Set(car, VelocityComponent{velocity});
        Entities().Edit<SpeedComponent>(car).Value = Length(velocity);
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
    Query<const PhysicsHybridEntityAdapterLink, LocalTransform, const LocalToWorld, SceneAdapterComponent,
          Absent<CullStateComponent>>
        wagons_{Required};

    void OnUpdate() override {
        wagons_.Each([&](const PhysicsHybridEntityAdapterLink& link, LocalTransform& at, const LocalToWorld& seen,
                         SceneAdapterComponent& shown) {
            if (link.Adapter) SyncPose(*link.Adapter, at, seen, shown, Time().Delta);
        });
    }
};

SYSTEM(TrafficHybridSceneSyncSystem).In<SceneSyncGroup>();
SYSTEM(TrainHybridSceneSyncSystem).In<SceneSyncGroup>().After<TrafficHybridSceneSyncSystem>();
SYSTEM(TrainWagonHybridSceneSyncSystem).In<SceneSyncGroup>().After<TrainHybridSceneSyncSystem>();

}  // namespace city
