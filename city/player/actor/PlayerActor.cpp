#include "city/player/PlayerActor.h"

#include "city/core/Components.h"
#include "city/core/HybridEntity.h"
#include "city/npc/NpcBehaviour.h"
#include "city/npc/Seats.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerActor) {
    field("actorType", &PlayerActor::actorType);
    field("MaxSpeed", &PlayerActor::MaxSpeed).Range(0, 1000).Unit("m/s");
}
COMPONENT(PlayerActorTracker) {}

void PlayerActor::OnCreate() {
    hybridEntityRef_ = Owner().Get<IHybridEntityRef>();
    carSlots_ = Owner().Get<ICarSlots>();
    weaponHolder_ = Owner().Get<NpcWeaponHolder>();
    health_ = Owner().Get<IHealth>();
}

Entity PlayerActor::RelatedEntity() const { return hybridEntityRef_ ? hybridEntityRef_->RelatedEntity() : Entity(); }

Vec3 PlayerActor::Velocity() const {
    const World* world = World::FindDefault();
    const auto* velocity = world ? world->Entities().TryGet<VelocityComponent>(RelatedEntity()) : nullptr;
    return velocity ? velocity->Value : Zero;
}

void PlayerActorTracker::SetActor(SceneObject* actor) {
    if (actor_ == actor) return;
    actor_ = actor;
    playerHybridEntityRef_ = actor ? actor->Get<IHybridEntityRef>() : nullptr;
    OnSwitchActor(actor);
}

Entity PlayerActorTracker::PlayerEntity() const {
    return playerHybridEntityRef_ ? playerHybridEntityRef_->RelatedEntity() : Entity();
}

}  // namespace city
