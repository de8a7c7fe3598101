/*
 * Shows the player's weapons as a row of slots and turns clicks and keys into a choice of weapon.
 * When the tracked actor changes, OnSwitchActor shows or hides the panel, and InitPanel rebuilds
 * the row. OnFrame then marks the slot of the weapon in use and keeps the rounds up to date.
 * Choices end in SelectWeapon, which passes them to the session; the marks follow what the
 * character holds, not what was clicked.
 */
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(PlayerWeaponPresenter) {
    field.Inject<&PlayerWeaponPresenter::Construct>();
    field("hideVehicleUI", &PlayerWeaponPresenter::hideVehicleUI).Help("No weapons are shown in a car");
}

void PlayerWeaponPresenter::Construct(PlayerActorTracker& playerActorTracker, PlayerSession& playerSession,
                                      WeaponFactory& weaponFactory) {
    playerActorTracker_ = playerActorTracker;
    playerSession_ = playerSession;
    weaponFactory_ = weaponFactory;
}

void PlayerWeaponPresenter::OnEnable() {
    if (!playerActorTracker_) return SetEnabled(false);  // the log says what nobody bound
    playerActorTracker_->OnSwitchActor.Add(this, [this](SceneObject* newTarget) { OnSwitchActor(newTarget); });
}

void PlayerWeaponPresenter::OnDisable() {
    if (playerActorTracker_) playerActorTracker_->OnSwitchActor.RemoveOwner(this);
}

void PlayerWeaponPresenter::OnSwitchActor(SceneObject* newTarget) {
    const PlayerActor* actor = newTarget ? newTarget->Get<PlayerActor>() : nullptr;
    // CarSlots() is set while the actor is in a car, and hides the row only if hideVehicleUI asks
    // for it.
    const bool isShown = actor && !actor->IsCamera() && !(hideVehicleUI && actor->CarSlots());
    SwitchActivePanelState(isShown);
    if (!isShown) return;
    // InitPanel dereferences the selected player without a check, so the check has to be here.
    if (playerSession_->CurrentSessionData().CurrentSelectedPlayer()) InitPanel();
    else Log::Error("OnSwitchTarget {} CurrentSelectedPlayer is null", newTarget->Name());
}

void PlayerWeaponPresenter::SwitchActivePanelState(bool isActive) { panel->Parent()->SetActive(isActive); }

// Hiding the panel alone would not last: while this is enabled, the next change of actor could
// show it again.
void PlayerWeaponPresenter::Hide() {
    SetEnabled(false);
    SwitchActivePanelState(false);
}

// The row

static std::string DigitsUpTo(size_t last) {
    // 3 gives "1 2 3". Anything above 9 stops at 9, since a key has a single digit.
    std::string digits;
    for (size_t digit = 1; digit <= std::min<size_t>(last, 9); ++digit)
        digits += fmt::format("{}{}", digit > 1 ? " " : "", digit);
    return digits;
}

void PlayerWeaponPresenter::InitPanel() {
    // The old slots are destroyed before the list is cleared, because the list is what leads to
    // them.
    for (const WeaponButton& button : weaponButtons_) Destroy(&button.Slot->Owner());
    weaponButtons_.clear();
    panel->SetActive(hasWeapons);
    if (!hasWeapons) return;
    const CharacterSessionData& player = *playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    // Empty hands come first, so the first weapon after them gets the number 2.
    AddButton(WeaponType::Default);
    for (const WeaponItem* weapon : PlayerSession::Weapons(player)) AddButton(weapon->WeaponType);
    // Three slots give "{1 2 3|LeftShoulder}": the keys stand before the bar, the gamepad's button
    // after it.
    if (digits) digits->words = "{" + DigitsUpTo(weaponButtons_.size()) + "|LeftShoulder}";
    // This calls SelectWeapon and not Take, because rebuilding the row must not draw a weapon that
    // is put away.
    SelectWeapon(player.CurrentSelectedWeapon);
}

void PlayerWeaponPresenter::AddButton(WeaponType weaponType) {
    // Several items of one type share a slot.
    if (std::ranges::count(weaponButtons_, weaponType, &WeaponButton::Type) > 0) return;
    Ref<Weapon> weapon;
    const std::string name(EnumExtension::GetName(weaponType));
    // Empty hands need no prefab. For the others, a missing entry and an empty reference both
    // leave the slot out.
    if (weaponType != WeaponType::Default && !(weaponFactory_->prefabData.TryGetValue(weaponType, weapon) && weapon)) {
        Log::Error("Weapon '{}' weapon view button not found", name);
        return;
    }
    ui::Slot& slot = ui::Box(*panel).Slot();
    slot.Owner().SetName(weapon ? name : "No weapon");
    if (weapon) slot.picture->model = weapon->Owner();
    else slot.picture->icon = "back_hand";
    // This slot is not in the list yet, hence the + 1: the second one reads "{2|}", with nothing
    // for the gamepad. The doubled braces are how fmt writes a single one.
    if (namesKeys) ui::KeyWords::Set(*slot.amount, fmt::format("{{{}|}}", weaponButtons_.size() + 1));
    slot.Clicked.Add(this, [this, weaponType] { Take(weaponType); });
    weaponButtons_.push_back({weaponType, slot});
}

// The weapon in use, whether drawn or put away. It is null without a player or his character, and
// OnFrame reads null as empty hands.
Weapon* PlayerWeaponPresenter::Ready() const {
    const CharacterSessionData* player = playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    return player && player->WorldNpcRef ? player->WorldNpcRef->WeaponHolder().CurrentWeapon() : nullptr;
}

bool PlayerWeaponPresenter::IsDrawn() const {
    const CharacterSessionData* player = playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    // Ready() has to come first: it is null unless the player and his character exist, and so
    // guards the dereference after it.
    return Ready() && !player->WorldNpcRef->WeaponHolder().IsHided();
}

// Marks what a shot is fired with. At first it is still put away, and the shot draws it.
void PlayerWeaponPresenter::OnFrame() {
    const CharacterSessionData* player = playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    if (!player || !player->WorldNpcRef) return;
    const Weapon* weapon = Ready();
    const WeaponType ready = weapon ? weapon->weaponType : WeaponType::Default;
    // TakeNext goes by these marks, too.
    for (const WeaponButton& button : weaponButtons_) button.Slot->isChosen = button.Type == ready;
    rounds->Owner().Parent()->SetActive(weapon && hasWeapons);
    for (const Ref<SceneObject>& hint : hintsOfWeapon) hint->SetActive(weapon && hasWeapons);
    if (weapon) rounds->text = player->WorldNpcRef->IsReloading() ? "Reloading" : std::to_string(weapon->CurrentAmmo);
    // An attacker from behind stands below these panels. The mouse shoots at him, and keys do what the buttons would.
    for (const Ref<ui::Rect>& rect : shotThrough) rect->letsPointerThrough = ShootsByMouse();
    // The button that starts a scene lies where this panel is. So the first click is the shot that draws the weapon.
    if (weapon && hasWeapons && namesKeys) Ref(panel->Parent()->Get<ui::Rect>())->letsPointerThrough = true;
}

// In a car the weapons lie on the knees, and the first shot draws one.
bool PlayerWeaponPresenter::ShootsByMouse() const {
    if (!hasWeapons || !namesKeys) return false;
    const SceneObject* object = playerActorTracker_->Actor();
    const PlayerActor* actor = object ? object->Get<PlayerActor>() : nullptr;
    return IsDrawn() || (actor && actor->CarSlots());
}

// What the player chooses

void PlayerWeaponPresenter::TryToSelectWeapon(int index) {
    const CharacterSessionData* player = playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    if (!player || !hasWeapons) return;
    const std::vector<WeaponItem*> weapons = PlayerSession::Weapons(*player);
    if (index == 0) Take(WeaponType::Default);
    else if (index > 0 && index <= std::ssize(weapons)) Take(weapons[static_cast<size_t>(index) - 1]->WeaponType);
}

// A weapon that is put away is drawn first, and only a later call moves on. Then the marks of
// OnFrame decide: after the last slot comes the first again, and without any mark it starts at the
// first.
void PlayerWeaponPresenter::TakeNext() {
    if (weaponButtons_.empty() || !hasWeapons) return;
    const Weapon* weapon = Ready();
    if (weapon && !IsDrawn()) return Take(weapon->weaponType);
    const auto ready = std::ranges::find_if(weaponButtons_, [](const WeaponButton& each) { return each.Slot->isChosen; });
    const auto next = ready == weaponButtons_.end() ? weaponButtons_.begin() : ready + 1;
    Take(next == weaponButtons_.end() ? weaponButtons_.front().Type : next->Type);
}

void PlayerWeaponPresenter::Reload() const {
    Weapon* weapon = hasWeapons && IsDrawn() ? Ready() : nullptr;
    // A full magazine is left alone, and so is a weapon that is put away.
    if (weapon && weapon->CurrentAmmo < weapon->maxAmmo) weapon->RequestRealod();
}

// What somebody takes is in the hand at once. Without this, it would only come out with the first shot. Empty hands fire
// nothing.
void PlayerWeaponPresenter::Take(WeaponType weaponType) {
    playerSession_->SwitchWeaponHidedState(/*isHided=*/weaponType == WeaponType::Default);
    SelectWeapon(weaponType);
}

void PlayerWeaponPresenter::SelectWeapon(WeaponType weaponType) {
    const CharacterSessionData* player = playerSession_->CurrentSessionData().CurrentSelectedPlayer();
    if (!player) {
        Log::Error("OnSelectWeapon {} CurrentSelectedPlayer is null", EnumExtension::GetName(weaponType));
        return;
    }
    PlayerSession::TryToSelectWeapon(*player, weaponType);
}

}  // namespace city
