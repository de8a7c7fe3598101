/*
 * Moves the people seen in a car: up into the window, higher to shoot over the roof, and back out
 * of sight. Each figure is bound to its seat by Initialize and then moves a little with every
 * physics step, first to appear or hide, and only after that to rise or sit down. A behaviour on
 * the car aims for all who can shoot; an aimed shot brings them up and restarts the idle time,
 * after which they hide again.
 */
#include "city/npc/CarSlots.h"
#include "city/npc/Controls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(NpcInCarAnimator) {}
COMPONENT(NpcInCar) {
    field.Base<NpcBehaviourBase>();
    field("targetPosition", &NpcInCar::targetPosition).Unit("m").Help("Risen, in a seat whose door is on the right");
    field("hidePosition", &NpcInCar::hidePosition).Unit("m").Help("Out of sight, in that seat");
    field("factionType", &NpcInCar::factionType);
    field("canBeShot", &NpcInCar::canBeShot).Help("In the window. Else the car takes all shots");
}

void NpcInCarAnimator::Initialize(SceneObject* leftFoot, SceneObject* rightFoot) {
    auto* animator = Owner().Get<Animator>();
    if (!animator) return;
    // Weight 0 leaves a foot without a target to the animation.
    for (const auto& [limb, foot] : {std::pair(Limb::LeftFoot, leftFoot), std::pair(Limb::RightFoot, rightFoot)})
        animator->Goal(limb) = {.Weight = foot ? 1.0f : 0.0f, .Target = foot};
}

void NpcInCar::OnCreate() {
    NpcBehaviourBase::OnCreate();
    WeaponHolder().SetHided(false);
    WeaponHolder().SetFactionType(factionType);
    // Hiding switches the figure off again and again, and its weapon has to outlast that. Dispose
    // gives it back.
    WeaponHolder().ReleaseWeaponOnDisable = false;
}

// Runs at each switching on, hence after each time in hiding, when the animator has to be told
// anew what the hands hold.
void NpcInCar::OnEnable() {
    SetAnimatorWeaponIndex();
    WeaponHolder().AnimatorSetHandsIsHoldingWeapon(true);
}

void NpcInCar::Initialize(CarSlot& seat) {
    constexpr int SittingLayer = 4;
    seat_ = seat;
    if (auto* feet = Owner().Get<NpcInCarAnimator>()) feet->Initialize(seat.leftFootIK.Get(), seat.rightFootIK.Get());
    if (engine::Animator* animator = Animator()) animator->SetLayerWeight(SittingLayer, 1);
}

// All of the player's side but the driver, who is the player.
bool NpcInCar::IsOfBand() const {
    const auto* seats = seat_ && seat_->CarParent ? seat_->CarParent->Get<CarSlots>() : nullptr;
    return factionType == FactionType::Player && seats && seats->driverSlot != seat_;
}

// Somebody without a weapon stays in the car.
void NpcInCar::Show(bool isShowing) {
    // Applies to showing only; somebody who has lost his weapon can still be hidden.
    if (isShowing && !WeaponHolder().CurrentWeapon()) return;
    if (isShowing) {
        Owner().SetActive(true);
        if (engine::Animator* animator = Animator()) animator->SetBool("IsShow", true);
    }
    // Both ways are a movement that Appear carries out. On hiding, the object therefore stays on
    // until it has arrived below.
    isAppearing_ = true;
    isShowing_ = isShowing;
}

std::optional<Vec3> NpcInCar::Chest() const {
    constexpr float AboveSeat = 0.6f;  // metres
    return Owner().IsActiveInHierarchy() ? std::optional(Owner().Position() + Up * AboveSeat) : std::nullopt;
}

// The same end as a hiding through Appear, but at once. The place depends on the seat's side, so
// the seat has to be known before.
void NpcInCar::SnapHide() {
    Owner().SetLocalPosition(OnMySide(hidePosition));
    Owner().SetActive(false);
}

// Places are written for the right side; on the left, x 0.5 becomes -0.5.
Vec3 NpcInCar::OnMySide(const Vec3& place) const { return {seat_ && seat_->side < 0 ? -place.x : place.x, place.y, place.z}; }

void NpcInCar::Dispose() {
    WeaponHolder().ReturnWeapons();
    ObjectPoolHelper::ReturnToPool(Owner());
}

void NpcInCar::Reset() {
    NpcBehaviourBase::Reset();
    shouldRise_ = isMoving_ = hasRisen_ = isAppearing_ = isShowing_ = false;
    SnapHide();
}

// Goes at an even speed and lands exactly, without swinging past. With a step of 0.02 m and 0.05 m
// to go, two calls leave 0.03 and 0.01, and the third arrives and returns true. A way of zero
// counts as arrived, so it is never normalized.
bool NpcInCar::MoveTo(const Vec3& place) {
    const Vec3 way = place - Owner().LocalPosition();
    const float step = UP_SPEED * GetStage().Time.FixedStep;
    const bool isThere = LengthSquared(way) <= step * step;
    Owner().SetLocalPosition(isThere ? place : Owner().LocalPosition() + Normalized(way) * step);
    return isThere;
}

void NpcInCar::OnStep() {
    const NpcWeaponHolder& holder = WeaponHolder();
    if (engine::Animator* animator = Animator();
        animator && !holder.IsHided() && animator->GetFloat("WeaponID") != holder.CurrentAnimatorWeaponID())
        SetAnimatorWeaponIndex();
    if (!seat_) return;
    if (isAppearing_) Appear();
    else Rise();
}

void NpcInCar::Appear() {
    if (!MoveTo(isShowing_ ? Zero : OnMySide(hidePosition))) return;
    isAppearing_ = false;
    if (!isShowing_) Owner().SetActive(false);
}

// Somebody who aims across the car rises to shoot over the roof.
void NpcInCar::Rise() {
    if (seat_->minRestrictedAngle != 0) {
        const float yaw = ToEuler(Owner().LocalRotation()).y;
        // In a right seat with 200 to 340, a yaw of 270 lets him rise and one of 90 lets him sit.
        shouldRise_ = yaw > seat_->minRestrictedAngle && yaw < seat_->maxRestrictedAngle;
    }
    // A movement once begun is carried to its end even if the aim swings back meanwhile; the next
    // step then starts the return. Until arrival hasRisen_ tells where he came from, which is why
    // it also picks the goal.
    if (!isMoving_ && shouldRise_ == hasRisen_) return TryToShoot();
    isMoving_ = true;
    if (MoveTo(hasRisen_ ? Zero : OnMySide(targetPosition))) {
        hasRisen_ = !hasRisen_;
        isMoving_ = false;
    }
    TryToShoot();
}

// --- all who shoot from a car ---

COMPONENT(NpcCarBehaviour) {}

void NpcCarBehaviour::OnCreate() { CarSlots = Owner().Get<city::CarSlots>(); }

void NpcCarBehaviour::OnFrame() {
    if (isHided_ || GetStage().Time.Now().Elapsed <= nextHideTime_) return;
    isHided_ = true;
    Show(false);
}

void NpcCarBehaviour::Show(bool isShowing) {
    for (const Ref<CarSlot>& seat : CarSlots->carSlots)
        if (seat && CanShoot(*seat)) seat->NpcInCar()->Show(isShowing);
}

void NpcCarBehaviour::Shoot(const CarSlot& seat, const Vec3& direction) {
    if (CanShoot(seat)) seat.NpcInCar()->Shoot(direction);
}

void NpcCarBehaviour::ShootAt(IShootTargetProvider* target) {
    bool shoots = false;
    for (const Ref<CarSlot>& seat : CarSlots->carSlots) {
        if (!seat || !CanShoot(*seat)) continue;
        const Vec3 from = seat->NpcInCar()->Transform().Position();
        const std::optional<Vec3> aim = target ? target->GetShootDirection(from) : std::nullopt;
        // Without a target, or with one that gives no direction, the seat's own aim decides. Zero
        // means no shot, and is passed on as it is rather than through ShotFrom.
        const Vec3 direction = aim.value_or(OwnAim(*seat));
        shoots |= direction != Zero;
        Shoot(*seat, direction == Zero ? Zero : ShotFrom(*seat, direction));
    }
    // Once after the loop, however many shoot. With nobody aiming, the idle time runs on.
    if (shoots) ResetIdleTime();
}

void NpcCarBehaviour::ResetIdleTime() {
    // Only on the change from hidden to shown, as each Show starts the appearing anew.
    if (isHided_) Show(true);
    isHided_ = false;
    nextHideTime_ = GetStage().Time.Now().Elapsed + MaxIdleTime;
}

// Moves nobody: OnFrame passes over a car that is already marked as hidden. The mark makes the
// next aimed shot call Show again.
void NpcCarBehaviour::ForceHide() {
    nextHideTime_ = 0;
    isHided_ = true;
}

}  // namespace city
