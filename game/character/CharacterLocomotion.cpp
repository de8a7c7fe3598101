/*
 * Runs a character of a room: decides whether this peer steers it, moves it if so, and runs its
 * abilities and effects. OnFrame compares ownership with isLocal_ and goes through SetLocal when
 * they differ, which hands over input, camera, cursor and monitors together. Movement itself is
 * the ThirdPersonController's work; this class prepares its input, adds pushes and the way of a
 * platform, and notes falls. Abilities and effects also run on copies, but there only those
 * abilities start that allow it.
 */
#include "game/character/CharacterLocomotion.h"

#include "engine/base/Damping.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterAbility.h"
#include "game/character/CharacterMonitor.h"
#include "game/character/EventBus.h"
#include "game/character/MovingPlatform.h"
#include "game/character/NetworkInfo.h"
#include "game/character/StateBehaviour.h"
#include "game/rig/InputHandler.h"
#include "game/rig/MotionAnimator.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

namespace {

// SetLocal alone writes it, so that it agrees with isLocal_.
PerPeer<Ref<CharacterLocomotion>> local;

}  // namespace

COMPONENT(CharacterLocomotion) {
    field.Order(10);  // platforms have moved
    field("enableCursorWithEscape", &CharacterLocomotion::enableCursorWithEscape)
        .Help("Escape frees the mouse while no window is open");
}

CharacterLocomotion* CharacterLocomotion::Local() { return local->Get(); }

void CharacterLocomotion::OnCreate() {
    controller_ = Owner().Get<ThirdPersonController>();
    input_ = Owner().Get<InputHandler>();
    capsule_ = Owner().Get<WalkingCapsule>();
    if (capsule_) capsule_->LetPass(Layers::MaskOf({"Character", "Enemy"}));  // they are shown late: see ElbowRoom
    EventBus::ListenOn(Owner(), *this, "OnEnableGameplayInput", [this](bool isOn) { hasGameplayInput_ = isOn; });
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { StopAbilitiesOfTheLiving(); });
    EventBus::ListenOn(Owner(), *this, "OnRespawn", [this] { StartOwnAbilities(); });
    GetStage().OnSceneLoaded.Add(this, [this](Scene&) { TakeCamera(); });
}

void CharacterLocomotion::OnStart() {
    // This comes before the abilities, since StartAbility refuses most of them while the character
    // isn't local.
    if (MayBeLocal()) SetLocal(true);
    StartOwnAbilities();
}

void CharacterLocomotion::OnDestroy() {
    if (isLocal_) SetLocal(false);
}

void CharacterLocomotion::OnFrame() {
    if (const bool mayBeLocal = MayBeLocal(); mayBeLocal != isLocal_) {
        SetLocal(mayBeLocal);
        // Abilities that were refused on a copy get another chance now; those that run already
        // just go on.
        StartOwnAbilities();
    }
    const float seconds = GetStage().Time.Now().Delta;
    if (isLocal_ && controller_ && input_) {
        // The order matters. Ride makes up for the platform's movement since the end of the last
        // frame, then Steer moves the character by itself, and only then FindPlatform notes the
        // new place. Noted earlier, the character's own steps would count as the platform's at the
        // next Ride. NoteFall comes after Steer to see where this frame's movement ended.
        Ride();
        TakePushes();
        Steer();
        FindPlatform();
        NoteFall();
    }
    if (!abilities_.empty()) RunAbilities();
    if (!effects_.empty()) RunEffects(seconds);
}

void CharacterLocomotion::OnLateFrame() {
    if (!isLocal_ || !controller_ || !input_) return;
    controller_->TickLateUpdate();
    ShareCursor();
}

// Whose it is

// A player steers one character; without a room that is the first one.
bool CharacterLocomotion::MayBeLocal() const {
    const CharacterLocomotion* other = Local();
    // An earlier local character that is switched off or inactive gives way to this one.
    return NetworkInfo::IsLocalPlayer(Owner()) && (!other || other == this || !other->IsActiveAndEnabled());
}

void CharacterLocomotion::SetLocal(bool isLocal) {
    // The earlier one must let go first. Its SetLocal(false) clears the shared reference, ends
    // playing and detaches the monitors, which would undo this character's claim if it came later.
    // For the same reason false is only passed to a character that is local.
    if (CharacterLocomotion* before = Local(); isLocal && before) before->SetLocal(false);
    isLocal_ = isLocal;
    *local = isLocal ? this : nullptr;
    if (input_) input_->SetEnabled(isLocal);
    if (controller_ && !isLocal) controller_->TPStop();
    // Does nothing unless isLocal_ was set to true above.
    TakeCamera();
    cursor_.GiveBack();
    Attention::SetPlaying(isLocal);
    CharacterMonitor::AttachAll(isLocal ? &Owner() : nullptr);
}

// Of the scene that there is now: a character may outlive several.
void CharacterLocomotion::TakeCamera() {
    if (!isLocal_ || !controller_) return;
    controller_->TPStart();
    camera_ = controller_->TakeCamera();
}

// The mouse belongs to the game again at the first click. A window that opened by the same Escape keeps it.
void CharacterLocomotion::ShareCursor() {
    if (cursor_.WasPressed(MouseButton::Left)) cursor_.GiveBack();
    else if (enableCursorWithEscape && Attention::WasPressedInPlay(Key::Escape)) cursor_ = Attention::Take();
}

// The body

bool CharacterLocomotion::IsAlive() const {
    const DamageTarget* health = Owner().Get<DamageTarget>();
    // Something without a DamageTarget can't die, so it counts as alive.
    return !health || health->IsAlive();
}

bool CharacterLocomotion::IsGrounded() const { return !controller_ || controller_->Grounded; }

Vec3 CharacterLocomotion::Velocity() const { return isLocal_ && capsule_ ? capsule_->Velocity() : Zero; }
float CharacterLocomotion::Radius() const { return capsule_ ? capsule_->Radius() : 0; }
float CharacterLocomotion::Height() const { return capsule_ ? capsule_->Height() : 0; }
uint32_t CharacterLocomotion::SolidObjectLayers() const { return controller_ ? controller_->GroundLayers : 1; }

void CharacterLocomotion::SetCollisionLayer(int layer) {
    // Inactive colliders are included, so that they have the right layer when they are switched
    // on.
    for (const Collider* collider : Owner().GetAllInChildren<Collider>(/*includeInactive=*/true))
        collider->Owner().SetLayer(layer);
}

void CharacterLocomotion::SetPositionAndRotation(const Vec3& position, const Quat& rotation, bool snapAnimator) {
    Owner().SetPositionAndRotation(position, rotation);
    // Otherwise the next Ride would carry it along with the platform that it has left. This also
    // drops a platform that was given, so FindPlatform searches again.
    SetMovingPlatform(nullptr);
    // Without this, being moved from a height of 50 down to 2 in the air would count as a fall of
    // 48.
    highest_.reset();
    if (camera_) controller_->LookAhead();
    EventBus::RaiseOn(Owner(), "OnCharacterImmediateTransformChange", snapAnimator);
}

// What the player holds down counts again as soon as the character may move.
void CharacterLocomotion::Steer() {
    input_->TickInput();
    const Vec2 move = input_->moveInput;
    const bool sprints = input_->sprintInput, isFree = CanAct();
    // Only the controller sees the cleared input. Movement and sprint are restored after its
    // update, but a jump is not, so one that was pressed while the character couldn't act doesn't
    // follow later.
    if (!isFree) input_->moveInput = {0, 0}, input_->sprintInput = input_->jumpInput = false;
    controller_->TickUpdate();
    input_->moveInput = move;
    input_->sprintInput = sprints;
}

void CharacterLocomotion::AddForce(const Vec3& force, int frames) {
    // A force of 6 over 3 frames becomes 2 in each. The test for frames keeps the division from
    // meeting 0.
    if (isLocal_ && frames > 0) pushes_.push_back({force / static_cast<float>(frames), frames});
}

void CharacterLocomotion::TakePushes() {
    for (Push& push : pushes_) {
        controller_->AddShove(push.Velocity);
        --push.FramesLeft;
    }
    // Spent pushes go after the loop, since erasing within it would upset the iteration.
    std::erase_if(pushes_, [](const Push& push) { return push.FramesLeft <= 0; });
}

// A fall counts from its highest point.
void CharacterLocomotion::NoteFall() {
    const float height = Owner().Position().y;
    if (!controller_->Grounded) {
        // The first frame in the air begins with its own height. Leaving at 3, rising to 4.2 and
        // landing at 1 gives a fall of 3.2.
        highest_ = std::max(height, highest_.value_or(height));
    } else if (highest_) {
        // The exchange forgets the highest point, so each landing is told once.
        const float fall = *std::exchange(highest_, std::nullopt) - height;
        if (fall > 0) EventBus::RaiseOn(Owner(), "OnCharacterLand", fall);
    }
}

// Moving platforms

void CharacterLocomotion::SetMovingPlatform(SceneObject* platform) {
    // A given platform stays until another call here, whatever the character stands on; null lets
    // FindPlatform search again.
    isPlatformGiven_ = platform != nullptr;
    platform_ = platform;
    if (MotionAnimator* motion = Owner().Get<MotionAnimator>()) motion->platform = platform;
    // Notes the place at once, so that the next Ride measures from here and not from a place on
    // the platform before.
    StandOnPlatform();
}

void CharacterLocomotion::StandOnPlatform() {
    if (!platform_) return;
    place_ = Owner().Position();
    placeOnPlatform_ = platform_->ToLocal(place_);
    platformHeading_ = platform_->EulerAngles().y;
}

// In the air it still goes along, as if it had taken the platform's speed with it. So a jump ends where it began.
void CharacterLocomotion::Ride() {
    if (!platform_) return;
    // Where the noted spot of the platform is now, less where it was. If the character stood at x
    // = 5 and the platform went on by 0.1, the spot is at 5.1 and the way is 0.1. A turning
    // platform moves the spot around its centre, and the turn below is added to the character's
    // heading.
    const Vec3 way = platform_->ToWorld(placeOnPlatform_) - place_;
    const float turn = DeltaAngle(platformHeading_, platform_->EulerAngles().y);
    if (way == Zero && turn == 0) return;
    // On the ground the height counts too, so a lift takes the character up and down.
    Owner().SetPositionAndRotation(Owner().Position() + (controller_->Grounded ? way : Flat(way)),
                                   AngleAxis(turn, Up) * Owner().Rotation());
}

void CharacterLocomotion::FindPlatform() {
    // In the air the last platform is kept, which lets Ride go on during a jump.
    if (capsule_->IsGrounded() && !isPlatformGiven_) {
        // Cleared first, so that stepping onto plain ground ends the ride.
        platform_ = nullptr;
        for (const Hit& hit : capsule_->Touched()) {
            constexpr float LeastUp = 0.5f;
            // With a normal of length 1, more than 0.5 upwards means a slope below 60 degrees, so
            // touching the side of a platform doesn't count. The collider may lie anywhere below
            // the object with the MovingPlatform.
            const auto* platform = hit.Normal.y > LeastUp ? hit.Object->GetInParents<game::MovingPlatform>() : nullptr;
            if (platform) platform_ = platform->Owner();
        }
    }
    // Also while the platform stays the same, since the character may have walked on it.
    StandOnPlatform();
}

// Abilities and effects

bool CharacterLocomotion::StartAbility(CharacterAbility& ability) {
    if (ability.isActive_) return true;
    if (!ability.IsActiveAndEnabled() || (!isLocal_ && !ability.RunsOnCopies()) || !ability.CanStart()) return false;
    // The flag and the list are set before OnAbilityStart, which may start other abilities:
    // DieAbility does so. Asking for this one again from there returns at once.
    ability.isActive_ = true;
    abilities_.emplace_back(ability);
    if (!ability.state.empty()) StateBehaviour::SetState(Owner(), ability.state, /*holds=*/true);
    ability.OnAbilityStart();
    return true;
}

bool CharacterLocomotion::StopAbility(CharacterAbility& ability, bool isForced) {
    if (!ability.isActive_) return true;
    if (!isForced && !ability.CanStop()) return false;
    // As at the start, everything is settled before OnAbilityStop, which may stop further
    // abilities.
    ability.isActive_ = false;
    std::erase(abilities_, Ref(ability));
    if (!ability.state.empty()) StateBehaviour::SetState(Owner(), ability.state, /*holds=*/false);
    ability.OnAbilityStop(isForced);
    return true;
}

void CharacterLocomotion::StartOwnAbilities() {
    for (CharacterAbility* ability : Owner().GetAll<CharacterAbility>()) {
        if (ability->StartsByItself()) StartAbility(*ability);
    }
}

void CharacterLocomotion::StopAbilitiesOfTheLiving() {
    // A copy, because StopAbility erases from the list.
    for (const Ref<CharacterAbility>& ability : std::vector(abilities_)) {
        if (ability && !ability->StaysActiveOnDeath()) StopAbility(*ability, /*isForced=*/true);
    }
}

void CharacterLocomotion::RunAbilities() {
    for (const Ref<CharacterAbility>& ability : std::vector(abilities_)) {
        // References to abilities that no longer exist are cleared out here.
        if (!ability) std::erase(abilities_, ability);
        else if (ability->isActive_) ability->OnAbilityFrame();
    }
}

void CharacterLocomotion::OnTriggerEnter(Collider& other) {
    // On a copy of the character the list is empty, so triggers reach abilities only where it is
    // local.
    for (const Ref<CharacterAbility>& ability : isLocal_ ? std::vector(abilities_) : std::vector<Ref<CharacterAbility>>()) {
        if (ability && ability->isActive_) ability->OnAbilityTriggerEnter(other);
    }
}

void CharacterLocomotion::OnTriggerExit(Collider& other) {
    for (const Ref<CharacterAbility>& ability : isLocal_ ? std::vector(abilities_) : std::vector<Ref<CharacterAbility>>()) {
        if (ability && ability->isActive_) ability->OnAbilityTriggerExit(other);
    }
}

CharacterEffect* CharacterLocomotion::FindEffect(std::string_view typeName, int index) const {
    int before = 0;
    for (CharacterEffect* effect : Owner().GetAll<CharacterEffect>()) {
        // Only effects of the type are counted. Index -1 and 0 both give the first one, 1 the
        // second; an index beyond the last gives null.
        if (effect->Type().IsCalled(typeName) && before++ >= index) return effect;
    }
    return nullptr;
}

void CharacterLocomotion::StartEffect(CharacterEffect& effect) {
    // An effect that still lasts isn't listed twice, but its OnEffectStart runs again.
    if (!std::exchange(effect.isActive_, true)) effects_.emplace_back(effect);
    effect.OnEffectStart();
}

void CharacterLocomotion::RunEffects(float seconds) {
    for (const Ref<CharacterEffect>& effect : std::vector(effects_)) {
        // An effect ends when its frame returns false, without a further call to it. ShakeEffect
        // does so in its first frame, while the camera's noise goes on.
        if (effect && effect->OnEffectFrame(seconds)) continue;
        if (effect) effect->isActive_ = false;
        std::erase(effects_, effect);
    }
}

}  // namespace game
