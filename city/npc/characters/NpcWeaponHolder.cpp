/*
 * Keeps the weapon that a character holds: takes it from the factory, hangs it on the hand anchor,
 * shows or hides it and gives it back to the pool. The start weapons come through Initialize or
 * OnEnable and end, like a later choice, in SelectWeapon, which first returns the weapon held
 * before. SwitchVisibleState then brings the weapon's object, the animator's weapon id and the
 * pose of the hands into line. Without a factory no weapon can be taken, so Initialize has to come
 * first.
 */
#include "city/npc/NpcBehaviour.h"
#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/people/Person.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(NpcWeaponHolder) {
    field("weaponAnchor", &NpcWeaponHolder::weaponAnchor).Help("None: the person's right hand");
    field("defaultStartWeapons", &NpcWeaponHolder::defaultStartWeapons).Help("The first is in the hand");
    field("isHided", &NpcWeaponHolder::isHided).Label("Put away");
}

void NpcWeaponHolder::FindParts() {
    if (!npcBase_) npcBase_ = Owner().Get<NpcBehaviourBase>();
    // Looks again as long as the anchor is missing, since the person may have no body yet when the
    // component is created.
    if (!weaponAnchor)
        if (const auto* person = Owner().Get<Person>(); person && person->HasBody()) weaponAnchor = person->HandAnchor();
}

void NpcWeaponHolder::OnCreate() {
    FindParts();
    if (!weaponAnchor) Log::Error("NpcWeaponHolder {}. Anchor is null", Name());
}

void NpcWeaponHolder::OnEnable() {
    // Before Initialize there is no factory; an owner that is already active then gets its weapons
    // from there.
    if (weaponFactory_) TakeStartWeapons();
}

void NpcWeaponHolder::OnDisable() {
    if (ReleaseWeaponOnDisable) ReturnWeapons();
}

void NpcWeaponHolder::Initialize(WeaponFactory* weaponFactory, IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer) {
    weaponFactory_ = weaponFactory;
    bulletFactory_ = bulletFactory;
    soundPlayer_ = soundPlayer;
    if (Owner().IsActiveInHierarchy()) TakeStartWeapons();
}

void NpcWeaponHolder::TakeStartWeapons() {
    if (!defaultStartWeapons.empty()) InitializeWeapon(defaultStartWeapons.front(), defaultStartWeapons);
}

Weapon* NpcWeaponHolder::InitializeWeapon(WeaponType selectedWeaponType, std::span<const WeaponType> weaponTypes) {
    // Types already listed are skipped, so enabling the owner again does not lengthen the list.
    for (const WeaponType type : weaponTypes)
        if (std::ranges::count(availableWeaponTypes_, type) == 0) availableWeaponTypes_.push_back(type);
    return SelectWeapon(selectedWeaponType);
}

Weapon* NpcWeaponHolder::SelectWeapon(WeaponType weaponType) {
    ReturnCurrentWeapon();
    currentWeapon_ = weaponFactory_ ? weaponFactory_->Get(weaponType) : nullptr;
    if (currentWeapon_) {
        // Bound to this holder as its owner, so that ReturnCurrentWeapon can take it off before
        // the weapon goes back to the pool.
        currentWeapon_->OnRealoadRequested.Add(this, [this] {
            currentWeapon_->StartRealod();
            if (npcBase_) npcBase_->StartRealod();
        });
        if (weaponAnchor) currentWeapon_->Owner().SetParent(weaponAnchor.Get());
        currentWeapon_->Owner().SetLocalPosition(Zero);
        currentWeapon_->Owner().SetLocalRotation(Identity);
        currentWeapon_->Initialize(bulletFactory_, soundPlayer_, factionType_);
        // A weapon chosen while weapons are put away stays put away.
        SwitchVisibleState(!isHided);
    } else {
        SetHided(true);
        // SetHided returns early if the weapon was hidden already, so the animator has to be
        // brought up to date here in any case.
        SwitchVisibleState(false);
        if (weaponType != WeaponType::Default)
            Log::Information("NpcWeaponHolder. {0} Weapon not found {1}", Name(), EnumExtension::GetName(weaponType));
    }
    OnSelectWeapon(*this, weaponType);
    return currentWeapon_.Get();
}

void NpcWeaponHolder::ReturnCurrentWeapon() {
    if (!currentWeapon_) return;
    currentWeapon_->OnRealoadRequested.RemoveOwner(this);
    ObjectPoolHelper::ReturnToPool(currentWeapon_->Owner());
    currentWeapon_ = nullptr;
}

void NpcWeaponHolder::ReturnWeapons() {
    ReturnCurrentWeapon();
    availableWeaponTypes_.clear();
}

void NpcWeaponHolder::SetHided(bool hided) {
    if (isHided == hided) return;
    isHided = hided;
    SwitchVisibleState(!hided);
    OnSwitchHideState(*this, hided);
}

void NpcWeaponHolder::SwitchVisibleState(bool isActive) {
    FindParts();
    // In a car the weapon stays in sight even when it is put away.
    const bool isSeen = isActive || (npcBase_ && npcBase_->locationType == NpcLocationType::InCar);
    currentAnimatorWeaponId_ = -1;
    if (currentWeapon_) {
        currentWeapon_->Owner().SetActive(isSeen);
        if (isSeen) currentAnimatorWeaponId_ = static_cast<float>(currentWeapon_->AnimatorId());
    }
    AnimatorSetHandsIsHoldingWeapon(isSeen && currentWeapon_);
    if (npcBase_) npcBase_->SetAnimatorWeaponIndex();
}

void NpcWeaponHolder::AnimatorSetHandsIsHoldingWeapon(bool isActive) {
    if (engine::Animator* animator = npcBase_ ? npcBase_->Animator() : nullptr) animator->SetBool("HandsInPosition", isActive);
}

void NpcWeaponHolder::SetFactionType(city::FactionType factionType) {
    factionType_ = factionType;
    if (currentWeapon_) currentWeapon_->FactionType = factionType;
}

void NpcWeaponHolder::CompleteRealod() {
    // The weapon may have been given back since the reload began.
    if (currentWeapon_) currentWeapon_->Realod();
}

}  // namespace city
