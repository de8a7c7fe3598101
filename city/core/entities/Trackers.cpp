/*
 * Keeps entities at the place of others. An entity tracker copies the place of its linked entity
 * and gives itself back to the pools when that is lost; a player tracker copies the place of the
 * one player. The first runs late in the frame and also writes LocalToWorld, the second sets only
 * LocalTransform.
 */
#include "city/core/Trackers.h"

#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "engine/baking/Baker.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(EntityTrackerAuthoring) { field("addPoolableComponent", &EntityTrackerAuthoring::addPoolableComponent); }
BAKER(EntityTrackerAuthoring) {
    const Entity self = baker.Self();
    baker.Add<EntityTrackerComponent>(self);
    if (authoring.addPoolableComponent) PoolEntityUtils::AddPoolComponents(baker.Entities(), self);
}

struct EntityTrackerSystem : System {
    // Trackers that are already marked for the pools are left out, so each is switched only once.
    Query<const EntityTrackerComponent, LocalTransform, Touch<PooledEventTag>, Off<PooledEventTag>> trackers_{Required};
    Query<On<EntityTrackerComponent>, const LocalTransform, LocalToWorld, Off<PooledEventTag>> placed_;

    void OnUpdate() override {
        trackers_.Parallel([&](const EntityTrackerComponent& tracker, LocalTransform& transform, Touch<PooledEventTag> pooled) {
            const LocalToWorld* target = Entities().TryGet<LocalToWorld>(tracker.LinkedEntity);
            // A linked entity without LocalToWorld counts as lost. With TrackOnlyInView, leaving
            // the camera's view ends the tracking as well; it does not just pause it.
            if (!target || (tracker.TrackOnlyInView && !Entities().IsOn<InViewOfCameraTag>(tracker.LinkedEntity))) {
                pooled.Switch(true);
                return;
            }
            transform.Position = target->Position;
            // The offset is in the target's own axes, so it swings round as the target turns.
            if (tracker.HasOffset) transform.Position += target->Rotation * tracker.Offset;
            transform.Rotation = target->Rotation;
        });
        // What follows a tracker would otherwise hang a frame behind: a metre or more behind a fast car. This needs a loop of
        // its own, since the first one reads the places of others.
        placed_.Parallel([](const LocalTransform& transform, LocalToWorld& place) {
            place = {transform.Position, transform.Rotation, transform.Scale};
        });
    }
};

struct PlayerTrackerSystem : System {
    Query<On<PlayerTag>, const LocalToWorld> players_{Required};
    Query<On<PlayerTrackerTag>, LocalTransform> trackers_;

    void OnUpdate() override {
        // With no player, or with several, there is no single place to copy, and the trackers stay
        // where they last were.
        if (players_.Count() != 1) return;
        const LocalToWorld player = Entities().Get<LocalToWorld>(players_.Single());
        trackers_.Each([&](LocalTransform& transform) {
            transform.Position = player.Position;
            transform.Rotation = player.Rotation;
        });
    }
};

SYSTEM(EntityTrackerSystem).In<LateSimulationGroup>().WithWorld();
SYSTEM(PlayerTrackerSystem).In<MainThreadInitGroup>().WithWorld();

}  // namespace city
