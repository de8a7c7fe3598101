/*
 * Makes a character fall limp when it dies, ends that when it respawns, and jolts the camera on
 * request. Events drive it: "OnDeath" starts DieAbility through the CharacterLocomotion,
 * DieAbility starts the RagdollAbility beside it, and that one makes the Person limp; "OnRespawn"
 * stops both along the same path. Both stay active on death, so it doesn't matter whether the
 * locomotion's own "OnDeath" listener runs before or after this one.
 */
#include "game/character/CharacterAbility.h"

#include "engine/camera/VirtualCamera.h"
#include "engine/people/Fallen.h"
#include "engine/people/Person.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"

namespace game {

COMPONENT(CharacterAbility) {
    field("state", &CharacterAbility::state).Help("Of the character's components with presets, while it is active");
}
COMPONENT(CharacterEffect) {}
COMPONENT(RagdollAbility) { field.Base<CharacterAbility>(); }
COMPONENT(DieAbility) { field.Base<CharacterAbility>(); }
COMPONENT(ShakeEffect) {
    field("gain", &ShakeEffect::gain).Range(0, 100).Help("Of the camera's CameraNoise");
    field("duration", &ShakeEffect::duration).Range(0, 60).Unit("s");
}

CharacterLocomotion& CharacterAbility::Character() const { return *Ref(Owner().Get<CharacterLocomotion>()); }

void RagdollAbility::OnCreate() {
    // Before it is elsewhere.
    EventBus::ListenOn(Owner(), *this, "OnWillRespawn", [this] {
        const Person* person = Owner().Get<Person>();
        // A respawn without an active ragdoll leaves no body behind.
        if (IsActive() && person) LeaveBody(*person, GetStage().ActiveScene());  // itself it may outlive the map
    });
}

void RagdollAbility::OnAbilityStart() {
    if (Person* person = Owner().Get<Person>(); person && person->HasBody()) person->SetLimp(true);
}

void RagdollAbility::OnAbilityStop(bool /*isForced*/) {
    if (Person* person = Owner().Get<Person>(); person && person->HasBody()) person->SetLimp(false);
}

void DieAbility::OnCreate() {
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3 force, SceneObject*) {
        Character().StartAbility(*this);
        // StartAbility has run OnAbilityStart by now, so a body that can go limp is limp before it
        // is thrown.
        ThrowBody(force);
    });
    EventBus::ListenOn(Owner(), *this, "OnRespawn", [this] { Character().StopAbility(*this, /*isForced=*/true); });
}

// By what has killed it: the head further than the feet, so that it falls to the same side on all screens.
void DieAbility::ThrowBody(const Vec3& force) const {
    constexpr float AtFeet = 0.5f, AtHead = 1.5f;
    // A force of 10 gives 5 at the feet and 15 at the head.
    ThrowLimp(Owner(), {force * AtFeet, force * AtHead});
}

void DieAbility::OnAbilityStart() {
    if (RagdollAbility* ragdoll = Owner().Get<RagdollAbility>()) Character().StartAbility(*ragdoll);
}

void DieAbility::OnAbilityStop(bool /*isForced*/) {
    if (RagdollAbility* ragdoll = Owner().Get<RagdollAbility>()) Character().StopAbility(*ragdoll, /*isForced=*/true);
}

void ShakeEffect::OnEffectStart() {
    const CharacterLocomotion* character = Owner().Get<CharacterLocomotion>();
    const VirtualCamera* camera = character ? character->Camera() : nullptr;
    // A copy that was never local has no camera, so nothing shakes there.
    if (CameraNoise* noise = camera ? camera->Owner().Get<CameraNoise>() : nullptr) noise->Jolt(gain, duration);
}

}  // namespace game
