#include "game/dealing/screens/Switch.h"

#include "engine/base/Log.h"
#include "engine/input/KeyNames.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/character/CharacterInventory.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterShooting.h"
#include "game/dealing/screens/DrugInventoryController.h"
#include "game/dealing/screens/PhoneController.h"
#include "game/matchview/MiniMapHandler.h"
#include "game/rig/FigureKeys.h"
#include "game/screens/Attention.h"

namespace game {

namespace {

constexpr int WeaponGroup = 0;
constexpr Key WeaponKeys[]{Key::Digit1, Key::Digit2};

void Toggle(ui::Panel& panel) { panel.SetShown(!panel.IsShown()); }

void Enlarge(bool isLarge) {
    MiniMapHandler* map = MiniMapHandler::Instance();
    if (!map) return;
    map->cameraRenderSize = isLarge ? 60 : 10;
    map->mapScale = Vec3(isLarge ? 3 : 1);
}

}  // namespace

COMPONENT(Switch) {
    using T = Switch;
    field.Order(12);  // CharacterShooting has drawn what its keys chose
    field("inventory", &T::inventory).Hidden();
    field("device", &T::device).Hidden();
    field("map", &T::map).Hidden();
    field("primary", &T::primary).Hidden();
    field("secondary", &T::secondary).Hidden();
    field("inventoryOBJ", &T::inventoryOBJ).Hidden();
    field("keys", &T::keys).Hidden();
    field("forFreeHands", &T::forFreeHands).Hidden();
}

SCREEN(Switch) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomRight);
    self.inventoryOBJ = corner.Column().Object().Add<DrugInventoryController>();
    const ui::Box weapons = corner.Row(), row = corner.Row();
    const auto addSwitch = [&](std::string key, std::string icon) {
        ui::Button& button = row.Button({}, std::move(icon));
        ui::KeyWords::Set(*button.label, "{" + key + "}");
        return Ref(button);
    };
    self.inventory = addSwitch("I", "backpack");
    self.device = addSwitch("P", "smartphone");
    self.map = addSwitch("M", "map");
    self.primary = weapons.Button({});
    self.secondary = weapons.Button({});

    const ui::Box keys = screen.Keys();
    AddFigureKeys(keys);
    keys.KeyHint("R", "Reload");
    keys.KeyHint("1 2|LeftShoulder", "Draw a weapon, or put it away");
    self.forFreeHands.emplace_back(weapons.Object());
    for (SceneObject* row : keys.Object().Children()) self.forFreeHands.emplace_back(*row);
    keys.KeyHint("E F", "Use a corner, talk");
    keys.KeyHint("Esc", "Leave");
    self.keys = keys.Panel();
}

void Switch::OnCreate() {
    inventory->Clicked.Add(this, [this] { ClickInventory(); });
    device->Clicked.Add(this, [this] { ClickDevice(); });
    map->Clicked.Add(this, [this] { ClickMap(); });
    primary->Clicked.Add(this, [this] { ClickPrimary(); });
    secondary->Clicked.Add(this, [this] { ClickSecondary(); });
}

void Switch::OnEnable() { ShowMap(isMapLarge_); }
void Switch::OnDisable() { Enlarge(false); }  // it would cover whom he talks to

void Switch::OnFrame() {
    if (Attention::WasPressedInPlay(Key::I)) ClickInventory();
    if (Attention::WasPressedInPlay(Key::P)) ClickDevice();
    if (Attention::WasPressedInPlay(Key::M)) ClickMap();

    const CharacterLocomotion* character = Owner().GetInParents<CharacterLocomotion>();
    for (const Ref<SceneObject>& row : forFreeHands) row->SetActive(character && character->CanAct());
    ItemSetManager* items = Items();
    if (!items) return;
    if (!std::exchange(hasBegun_, true)) items->UnequipAll();  // the street is a quiet one
    const std::vector<ItemSet>& sets = items->groups[WeaponGroup].Sets;
    const bool aims = Attention::WasPressedInPlay(MouseButton::Right) || Attention::WasPressedInPlay(PadButton::LeftTrigger);
    if (aims && !items->Equipped(WeaponGroup)) ClickWeapon(lastSet_);
    for (size_t i = 0; i < std::min(sets.size(), std::size(WeaponKeys)); ++i) {
        ui::Button& button = i == 0 ? *primary : *secondary;
        if (!sets[i].Items.empty() && sets[i].Items.front())
            button.label->text = WithKeysInHand(fmt::format("{{{} |}}{}", i + 1, sets[i].Items.front()->displayName));
        const bool wasDrawnBefore = drawn_ == &sets[i] && items->Equipped(WeaponGroup) == drawn_;
        if (wasDrawnBefore && Attention::WasPressedInPlay(WeaponKeys[i])) ClickWeapon(i);
        button.isChosen = items->Equipped(WeaponGroup) == &sets[i];
        if (!button.isChosen) continue;
        lastSet_ = i;
        const CharacterShooting* shooting = Owner().GetInParents<CharacterShooting>();
        if (shooting) button.label->text += fmt::format("  {} / {}", shooting->Rounds(), shooting->SpareRounds());
    }
    // On a pad one button goes through the weapons, and after the last one they are put away.
    const bool wasLastDrawn = !sets.empty() && drawn_ == &sets.back();
    if (wasLastDrawn && Attention::WasPressedInPlay(PadButton::LeftShoulder)) items->UnequipAll();
    drawn_ = items->Equipped(WeaponGroup);
}

void Switch::ClickInventory() {
    ui::Panel& panel = *inventoryOBJ->panel;
    Toggle(panel);
    inventory->isChosen = panel.IsShown();
}

void Switch::ClickDevice() {
    ui::Panel& panel = *Ref(Owner().Get<PhoneController>())->panel;
    Toggle(panel);
    device->isChosen = panel.IsShown();
}

void Switch::ClickMap() { ShowMap(!isMapLarge_); }

void Switch::ShowMap(bool isLarge) {
    isMapLarge_ = map->isChosen = isLarge;
    keys->SetShown(!isLarge);  // it would lie below the map
    Enlarge(isLarge);
}

ItemSetManager* Switch::Items() const {
    ItemSetManager* items = Owner().GetInParents<ItemSetManager>();
    return items && items->groups.size() > WeaponGroup ? items : nullptr;
}

void Switch::ClickWeapon(size_t set) {
    ItemSetManager* items = Items();
    const CharacterLocomotion* character = Owner().GetInParents<CharacterLocomotion>();
    const CharacterShooting* shooting = Owner().GetInParents<CharacterShooting>();
    if (!items || !character || !shooting || set >= items->groups[WeaponGroup].Sets.size()) {
        return Log::Error("{}: a player needs a CharacterLocomotion, a CharacterShooting and two item sets",
                          PathInScene(Owner()));
    }
    if (!character->CanAct() || shooting->IsReloading()) return;
    const ItemSet& wanted = items->groups[WeaponGroup].Sets[set];
    if (items->Equipped(WeaponGroup) == &wanted) items->UnequipAll();
    else if (!wanted.Items.empty() && wanted.Items.front()) items->Equip(*wanted.Items.front(), WeaponGroup);
}

}  // namespace game
