// The dead: some leave a body, the others are just gone.
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/crowd/Components.h"
#include "city/pedestrians/Configs.h"
#include "city/sound/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct AntistuckTargetSystem;

// Whoever has a RagdollComponent falls. Of pedestrians only those in view: the others are just gone.
struct HealthWithRagdollSystem : System {
    // The event tag must still be off, so each death is taken up once, and whoever is already on
    // the way to the pool does not fall.
    Query<const LocalTransform, const HealthComponent, RagdollComponent, Touch<RagdollActivateEventTag>, Off<AliveTag>,
          Off<RagdollActivateEventTag>, NotOn<PooledEventTag>>
        dead_{Required};
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<SoundConfigReference> soundIds_;

    void OnUpdate() override {
        dead_.Each([&](Entity one, const LocalTransform& at, const HealthComponent& health, RagdollComponent& body,
                       Touch<RagdollActivateEventTag> falls) {
            // Leaves before the event tag is switched on, so no body is asked for and no sound is
            // played.
            if (Vanishes(one, at.Position)) return PoolEntityUtils::DestroyEntity(Entities(), one);
            // The place and the blow are copied because whoever makes the body fall reads them
            // from RagdollComponent alone.
            body.Position = at.Position;
            body.Rotation = at.Rotation;
            body.ForceDirection = health.HitDirection;
            body.ForceMultiplier = health.ForceMultiplier;
            falls.Switch(true);
            if (soundIds_) sounds_->PlayOneShot(soundIds_->DeathSoundId, at.Position);
        });
    }

    // Entities without a StateComponent fall even out of view. For the others a position that is
    // not a number counts as unseen, since no body could be laid there.
    bool Vanishes(Entity one, const Vec3& position) const {
        return Entities().Has<StateComponent>(one) && (std::isnan(position.x) || !Entities().IsOn<InViewOfCameraTag>(one));
    }
};
// RagdollSystem is the last in this group, so it finds the copied values of the same update.
SYSTEM(HealthWithRagdollSystem).In<MainThreadEventGroup>().First();

// Takes the dead whom HealthWithRagdollSystem passes over: those with a StateComponent but no
// RagdollComponent. They go to the pool at once, in view or not.
struct HealthNoRagdollSystem : System {
    Query<Touch<PooledEventTag>, On<StateComponent>, Off<AliveTag>, Off<PooledEventTag>, Absent<RagdollComponent>> dead_{
        Required};

    void OnUpdate() override {
        dead_.Each([](Touch<PooledEventTag> pooled) { pooled.Switch(true); });
    }
};
SYSTEM(HealthNoRagdollSystem).In<LateEventGroup>().First();

// Nobody has seen them, so nothing falls.
struct PoolNoRagdollSystem : System {
    // These were told to fall but have no skin switched on. PooledEventTag must be off, so it is
    // raised once.
    Query<Touch<PooledEventTag>, On<StateComponent, RagdollActivateEventTag>, Off<PooledEventTag>, Off<HasSkinTag>> unseen_{
        Required};

    void OnUpdate() override {
        unseen_.Each([](Touch<PooledEventTag> pooled) { pooled.Switch(true); });
    }
};
SYSTEM(PoolNoRagdollSystem).In<LateEventGroup>().After<AntistuckTargetSystem>();

}  // namespace city
