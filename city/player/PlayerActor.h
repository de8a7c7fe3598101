#pragma once

#include "city/City.h"
#include "engine/entities/Component.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"

namespace city {

class NpcWeaponHolder;
struct ICarSlots;
struct IHealth;
struct IHybridEntityRef;

enum class PlayerActorType : int32_t { Npc, Car, FreeFly, TrackingCamera };

// On everything that a player can control.
class PlayerActor : public Component {
public:
    PlayerActorType actorType = PlayerActorType::Npc;
    float MaxSpeed = 0;

    bool IsCamera() const { return actorType == PlayerActorType::FreeFly || actorType == PlayerActorType::TrackingCamera; }
    Entity RelatedEntity() const;  // null: none
    Vec3 Velocity() const;
    float Speed() const { return Length(Velocity()); }

    // Null where its object has none. Only cars have seats, and only characters hold weapons.
    ICarSlots* CarSlots() const { return carSlots_.Get(); }
    NpcWeaponHolder* WeaponHolder() const { return weaponHolder_.Get(); }
    IHealth* Health() const { return health_.Get(); }

    void OnCreate() override;

private:
    Ref<IHybridEntityRef> hybridEntityRef_;
    Ref<ICarSlots> carSlots_;
    Ref<NpcWeaponHolder> weaponHolder_;
    Ref<IHealth> health_;
};

// Says what the player controls at the moment: one thing at a time.
class PlayerActorTracker : public Component {
public:
    Event<SceneObject*> OnSwitchActor;  // null: nothing any more

    SceneObject* Actor() const { return actor_.Get(); }
    void SetActor(SceneObject* actor);
    Entity PlayerEntity() const;  // null: none

private:
    Ref<SceneObject> actor_;
    Ref<IHybridEntityRef> playerHybridEntityRef_;
};

}  // namespace city
