/*
 * Shows the slots of the loadout and keeps track of the piece in each. A click on a slot opens
 * LoadoutEquipmentOverlay, which returns the choice through SetSlot; a loaded profile fills the
 * slots the same way. What counts as equipped is equipmentTransformDictionary_, not the pictures,
 * and the profile's list of names is made from it. It points into the catalogues of
 * LoadoutEquipmentOverlay, so their entries have to stay where they are.
 */
#include "game/menu/loadout/LoadoutOverlay.h"

#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "game/menu/loadout/LoadoutEquipmentOverlay.h"
#include "game/menu/shell/Tile.h"
#include "game/profile/UIDataSaver.h"

namespace game {

COMPONENT(LoadoutOverlay) {
    field.Base<MenuOverlay>();
    field("loadoutEquipmentOverlay", &LoadoutOverlay::loadoutEquipmentOverlay);
}

COMPONENT(EquipmentTypeButtonComponent) { field("equipType", &EquipmentTypeButtonComponent::equipType); }

std::string_view NameOfSlot(EquipmentType type) {
    // In the order of the enum's values, since the value is the index.
    constexpr std::string_view Names[] = {"Character", "Main weapon", "Side weapon", "First item", "Second item"};
    // A negative value turns into a huge index, so the one comparison below catches both ends and
    // gives an empty name.
    const auto index = static_cast<size_t>(type);
    return index < std::size(Names) ? Names[index] : "";
}

SCREEN(LoadoutOverlay) {
    const ui::Box page = screen.Page("Loadout", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    page.Note(
        "Choose a slot to fill it. You play as your character. Weapons and items are for show: the street gives you others.");
    const ui::Box slots = page.Columns().Tall();
    // This order is also that of equipmentSlotButtonList, and so the order in which names are
    // saved and put back. Changing it changes which slots older profiles fill.
    for (const EquipmentType type : {EquipmentType::Character, EquipmentType::PrimaryWeapon, EquipmentType::SecondaryWeapon,
                                     EquipmentType::Item1, EquipmentType::Item2}) {
        const ui::Box slot = slots.CardButton().Wide().Tall();
        slot.Text(std::string(NameOfSlot(type)), ui::Tone::Note);
        ui::Image& image = AddTilePicture(slot);
        image.icon = "add";
        image.iconSize = ui::Theme::Current().titleSize;
        image.color = ui::Theme::Current().note;
        // ShowWhatFits and SetSlot find the picture and the label by these names.
        ui::Box(image.Owner()).Named("equipImage");
        ui::Box(slot.Heading("Empty").Owner()).Named("equipName");
        auto& button = slot.Object().Add<EquipmentTypeButtonComponent>();
        button.equipType = type;
        self.equipmentSlotButtonList.emplace_back(button);
    }
}

void LoadoutOverlay::OnCreate() {
    for (const auto& slot : equipmentSlotButtonList) {
        slot->Owner().Get<ui::Button>()->Clicked.Add(this, [this, slot] { OpenEquipmentMenu(*slot); });
        // Before anything is restored, as the faint hint would otherwise replace the picture of a
        // filled slot.
        ShowWhatFits(*slot);
    }
    const auto restore = [this] {
        loadoutEquipmentOverlay->LoadAllEquipmentInfo();  // first, or the next save would lose it
        SetEquipmentSlots();
    };
    UIDataSaver::OnPlayerEquipmentLoaded->Add(this, restore);
    // The record may have been published before this overlay began to listen. Later ones arrive
    // through the event.
    if (*UIDataSaver::currentPlayerEquipmentInfoData) restore();
}

// An empty slot hints at what goes into it.
void LoadoutOverlay::ShowWhatFits(const EquipmentTypeButtonComponent& slot) {
    const std::vector<EquipmentUI>& catalogue = *loadoutEquipmentOverlay->CatalogueOf(slot.equipType);
    // With nothing to hint at, the plus sign from the screen stays.
    if (catalogue.empty()) return;
    ui::Image& image = *slot.Owner().FindChild("equipImage")->Get<ui::Image>();
    catalogue.front().ShowIn(image);
    // Faint, to tell it from a piece that is equipped. SetSlot brings back full opacity. The
    // dictionary is left alone, so the slot still counts as empty.
    image.color = {1, 1, 1, 0.2f};
}

// The record has no gaps for empty slots, so each name goes to the next slot that can hold it.
void LoadoutOverlay::SetEquipmentSlots() {
    const std::optional<PlayerEquipmentInfoData>& record = *UIDataSaver::currentPlayerEquipmentInfoData;
    if (!record || !record->playerEquipmentList) return;
    auto next = equipmentSlotButtonList.begin();
    for (const std::string& name : *record->playerEquipmentList) {
        // If only a main weapon and a first item were saved, the weapon's name is not found among
        // the characters and goes to the second slot, and the item skips the side weapon.
        for (auto slot = next; slot != equipmentSlotButtonList.end(); ++slot) {
            std::vector<EquipmentUI>& catalogue = *loadoutEquipmentOverlay->CatalogueOf((*slot)->equipType);
            const auto equip = std::ranges::find(catalogue, name, &EquipmentUI::equipName);
            // A name that no remaining slot can hold is dropped, and `next` stays, so the names
            // after it still find their slots.
            if (equip == catalogue.end()) continue;
            SetSlot(*equip, **slot);
            // Slots are never revisited, so a name that is in both item catalogues can be saved
            // twice and fill both slots.
            next = slot + 1;
            break;
        }
    }
}

void LoadoutOverlay::SetSlot(EquipmentUI& equip, const EquipmentTypeButtonComponent& slot) {
    slot.Owner().FindChild("equipName")->Get<ui::Label>()->text = equip.equipName;
    ui::Image& image = *slot.Owner().FindChild("equipImage")->Get<ui::Image>();
    equip.ShowIn(image);
    image.color = {1, 1, 1, 1};
    // The key is the address of the slot's component. A new piece replaces the former one.
    equipmentTransformDictionary_[&slot] = &equip;
}

void LoadoutOverlay::OpenEquipmentMenu(const EquipmentTypeButtonComponent& slot) {
    mainMenuManager->ToggleLoadoutEquipmentOverlay();
    // Refreshes the list, so it starts at the first entry rather than at the piece now in the
    // slot.
    loadoutEquipmentOverlay->SetEquipmentSlots(slot);
}

const EquipmentUI* LoadoutOverlay::InSlot(const EquipmentTypeButtonComponent& slot) const {
    const auto entry = equipmentTransformDictionary_.find(&slot);
    // Null means that the slot is empty, also when it shows a hint.
    return entry == equipmentTransformDictionary_.end() ? nullptr : entry->second;
}

// Whoever has chosen nobody yet is somebody already, in the street as well as here.
const EquipmentUI* LoadoutOverlay::Character() {
    const auto slot =
        std::ranges::find(equipmentSlotButtonList, EquipmentType::Character, [](const auto& one) { return one->equipType; });
    if (slot == equipmentSlotButtonList.end()) return nullptr;
    std::vector<EquipmentUI>& all = loadoutEquipmentOverlay->characterArray;
    // Drawn at random once: SetSlot stores the result, so later calls return the same character
    // and it is saved like a chosen one. With an empty catalogue the slot stays empty, and the
    // result is null.
    if (!InSlot(**slot) && !all.empty())
        SetSlot(all[static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(all.size())))], **slot);
    return InSlot(**slot);
}

// For the profile

SavedList<std::string> LoadoutOverlay::EquipmentsToSave() const {
    std::vector<std::string> names;
    for (const auto& slot : equipmentSlotButtonList) {
        // Empty slots leave no trace, and the names stay in slot order. SetEquipmentSlots depends
        // on both.
        if (const EquipmentUI* equip = InSlot(*slot)) names.push_back(equip->equipName);
    }
    return names;
}

namespace {

SavedList<EquipmentSaveInfo> InfoOf(const std::vector<EquipmentUI>& catalogue) {
    std::vector<EquipmentSaveInfo> saved;
    // The whole catalogue is saved, not just what is equipped, so pieces that are not in use keep
    // their progress.
    for (const EquipmentUI& equip : catalogue) saved.push_back({equip.equipName, equip.equipLevel, equip.equipExp});
    return saved;
}

}  // namespace

SavedList<EquipmentSaveInfo> LoadoutOverlay::PrimaryWeaponSaveInfo() const {
    return InfoOf(loadoutEquipmentOverlay->primaryWeaponArray);
}
SavedList<EquipmentSaveInfo> LoadoutOverlay::SecondaryWeaponSaveInfo() const {
    return InfoOf(loadoutEquipmentOverlay->secondayWeaponArray);
}
SavedList<EquipmentSaveInfo> LoadoutOverlay::ItemSaveInfo() const {
    std::vector<EquipmentSaveInfo> items = InfoOf(loadoutEquipmentOverlay->item1Array).value();
    const std::vector<EquipmentSaveInfo> others = InfoOf(loadoutEquipmentOverlay->item2Array).value();
    // The pieces of the first slot come first. No mark tells the two apart; on loading, each
    // catalogue picks out its own names.
    items.insert(items.end(), others.begin(), others.end());
    return items;
}

void MainMenuManager::ToggleLoadoutOverlay() { ShowOverlay<LoadoutOverlay>(); }

}  // namespace game
