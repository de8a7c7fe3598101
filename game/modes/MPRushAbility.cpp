/*
 * The hold is timed on the player's side: its conditions are checked anew in each frame, and once
 * the time is up, Interact is called on the target. Start and stop go to all peers as ShowWork,
 * which moves the character's arms there. Whether it is about arming or disarming is asked of the
 * target whenever words or a duration are needed, and isn't stored here.
 */
#include "game/modes/MPRushAbility.h"

#include "engine/animation/Animator.h"
#include "engine/physics/Colliders.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/match/MPPlayer.h"
#include "game/modes/MPDMObjectiveRush.h"

namespace game {

COMPONENT(MPRushAbility) {
    field.Base<DetectObjectAbility>();
    field("cancelDistance", &MPRushAbility::cancelDistance).Range(0, 100).Unit("m").Help("Further away, the hold is lost");
}

ROOM_CALLS(MPRushAbility) { calls.Add<&MPRushAbility::ShowWork>(); }

MPDMObjectiveRush* MPRushAbility::Target() const {
    return Detected() ? Detected()->GetInParents<MPDMObjectiveRush>() : nullptr;
}

bool MPRushAbility::IsValid(SceneObject& object) const {
    if (GetStage().Time.Now().Elapsed < asksUntil_) return false;  // what he has just done would be offered once more
    const MPDMObjectiveRush* target = object.GetInParents<MPDMObjectiveRush>();
    const MPPlayer* player = Owner().Get<MPPlayer>();
    const Collider* body = object.Get<Collider>();
    const bool isItself = target && &object != &target->Owner();  // and not the zone around it
    // From further away the hold would end at once.
    return isItself && player && target->CanInteract(*player) && body && player->IsCloseTo(*body, cancelDistance);
}

std::string MPRushAbility::AbilityMessage() const {
    const MPDMObjectiveRush* target = Target();
    if (!target) return "";
    // A running hold counts down, as in "Arm: 3.2 s". Otherwise the target's word replaces the
    // first {}, so "{} (hold)" becomes "Arm (hold)".
    if (IsActive()) return fmt::format("{}: {:.1f} s", target->AbilityMessage(), SecondsLeft());
    std::string text = message;
    if (const size_t place = text.find("{}"); place != std::string::npos) text.replace(place, 2, target->AbilityMessage());
    return text;
}

void MPRushAbility::OnAbilityStart() {
    heldSince_ = GetStage().Time.Now().Elapsed;
    Ref(Owner().Get<RoomView>())->Call<&MPRushAbility::ShowWork>(RoomTarget::All, true);
}

void MPRushAbility::OnAbilityStop(bool /*isForced*/) {
    Ref(Owner().Get<RoomView>())->Call<&MPRushAbility::ShowWork>(RoomTarget::All, false);
}

void MPRushAbility::ShowWork(bool isAtWork, const RoomMessage& message) {
    constexpr int ArmsLayer = 2;
    Animator* animator = Owner().Get<Animator>();
    // Only the character's owner may move its arms; a call from another player is dropped.
    if (!animator || Ref(Owner().Get<RoomView>())->OwnerPlayer() != &message.Sender) return;
    animator->SetLayerWeight(ArmsLayer, 1);
    animator->Play(isAtWork ? "Tinker" : "Free", {.Layer = ArmsLayer, .Fade = 0.25f});
}

// Needs a target, so callers test for one first. After 3.5 s of a 5 s hold it gives 1.5.
float MPRushAbility::SecondsLeft() const {
    return Target()->InteractDuration() - static_cast<float>(GetStage().Time.Now().Elapsed - heldSince_);
}

void MPRushAbility::OnAbilityFrame() {
    MPDMObjectiveRush* target = Target();
    const Collider* body = Detected() ? Detected()->Get<Collider>() : nullptr;
    const MPPlayer* player = Owner().Get<MPPlayer>();
    const bool goesOn =
        IsKeyHeld() && target && body && target->CanInteract(*player) && player->IsCloseTo(*body, cancelDistance);
    // With time left the hold goes on. Once it is up, the target is asked; if a condition fails
    // before that, the ability stops without asking.
    if (goesOn && SecondsLeft() > 0) return;
    if (goesOn) {
        constexpr double LongestAnswer = 2;  // s
        // Set before the ability stops, so that IsValid refuses at once: after a hold that ends at
        // 50 s, nothing is offered until 52 s.
        asksUntil_ = GetStage().Time.Now().Elapsed + LongestAnswer;
        target->Interact(*player);
    }
    Character().StopAbility(*this);
}

}  // namespace game
