/*
 * Holds the catalogues of equipment and lets the player pick from one of them. LoadoutOverlay
 * passes a slot to SetEquipmentSlots, which points the bank at the matching catalogue and
 * refreshes the list. The list draws its boxes through the bank, and EquipItem hands the chosen
 * piece back to LoadoutOverlay. Boxes and slots keep pointers to the catalogue entries, so these
 * vectors must not grow or be replaced once they are in use. Saved levels are written into the
 * same entries.
 */
#include "game/menu/loadout/LoadoutEquipmentOverlay.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/menu/loadout/LoadoutOverlay.h"
#include "game/profile/Holders.h"
#include "game/profile/UIDataSaver.h"

#include <fmt/format.h>

namespace game {

RECORD(EquipmentUI) {
    field("equipName", &EquipmentUI::equipName);
    field("equipDescription", &EquipmentUI::equipDescription);
    field("equipImage", &EquipmentUI::equipImage).Help("A template, of which a picture is taken");
    field("equipLevel", &EquipmentUI::equipLevel).Range(0, 9999);
    field("equipExp", &EquipmentUI::equipExp).Range(0, INT_MAX);
    field("equipType", &EquipmentUI::equipType);
}

void EquipmentUI::Gain(int experience) {
    // Summed in 64 bits, as two large ints would overflow. Negative experience counts as none.
    const int64_t all = int64_t{equipExp} + std::max(experience, 0);
    // At level 2 with 7 experience, a gain of 25 makes 32: three levels more, so level 5, and 2
    // left over.
    equipLevel = Counted(equipLevel + all / ExperienceOfLevel);
    equipExp = static_cast<int>(all % ExperienceOfLevel);
}

COMPONENT(LoadoutEquipmentOverlay) {
    field.Base<MenuOverlay>();
    field("loadoutOverlay", &LoadoutEquipmentOverlay::loadoutOverlay);
    field("characterArray", &LoadoutEquipmentOverlay::characterArray);
    field("primaryWeaponArray", &LoadoutEquipmentOverlay::primaryWeaponArray);
    field("secondayWeaponArray", &LoadoutEquipmentOverlay::secondayWeaponArray);
    field("item1Array", &LoadoutEquipmentOverlay::item1Array);
    field("item2Array", &LoadoutEquipmentOverlay::item2Array);
}

COMPONENT(EquipmentListBox) {}

void EquipmentListBox::UpdateDisplayContent(const EquipmentListBank::Content& content) {
    // The pointer is kept because EquipItem later reads from the box which piece was chosen. It
    // must not be null here.
    equip = content.equip;
    equipName->text = equip->equipName;
    description->text = equip->equipDescription;
    equip->ShowIn(*equipImage);
    equipLevel->text = fmt::format("Lvl. {}", equip->equipLevel);
    equipExperince->text = fmt::format("{}/{}", equip->equipExp, EquipmentUI::ExperienceOfLevel);
}

namespace {

// An odd number, so that two boxes stand on either side of the middle one.
constexpr int MostBoxesInView = 5;

// As wide as a picture with its margins, and as high as the list. Text that wraps has the same room in each.
SceneObject& AddBox(const ui::Box& ring) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box box = ring.CardButton();
    ui::Rect& rect = box.Get<ui::Rect>();
    // Anchored to the centre line, since CircularList sets position.x as the distance from the
    // middle. Vertically it spans the ring, which is why its own height is 0.
    rect.anchorMin = {0.5f, 0};
    rect.anchorMax = {0.5f, 1};
    rect.size = {theme.mapSize + 4 * theme.gap, 0};
    // The list takes the width as the step from one box to the next, so the content must not
    // change it.
    rect.fitsWidth = rect.fitsHeight = false;

    EquipmentListBox& parts = box.Object().Add<EquipmentListBox>();
    parts.equipImage = box.Picture();
    ui::Box(parts.equipImage->Owner()).Tall();
    parts.equipName = box.Heading({});
    parts.description = box.Note({});
    const ui::Box growth = box.Row();
    parts.equipLevel = growth.Text({}, ui::Tone::Accent);
    ui::Box(parts.equipLevel->Owner()).Wide();
    parts.equipExperince = growth.Number({}, ui::Tone::Note);
    return box.Object();
}

}  // namespace

SCREEN(LoadoutEquipmentOverlay) {
    const ui::Box page = screen.Page("Choose your equipment", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    self.kind = page.Header().Text({}, ui::Tone::Note);
    self.previous = page.Header().IconButton("chevron_left", "Previous");
    self.next = page.Header().IconButton("chevron_right", "Next");
    // The boxes stand where the ring puts them, and leave it at its ends.
    const ui::Box ring = page.Column().Wide().Tall();
    // A layout would arrange the boxes itself and work against the positions that CircularList
    // gives them.
    DestroyNow(ring.Object().Get<ui::Layout>());
    // Cuts off the boxes that stand partly outside the ring.
    ring.Object().Add<ui::Mask>();
    ring.Object().Add<ui::Image>().hasShape = false;  // it can be dragged between the boxes, too
    self.list = ring.Object().Add<CircularList>();
    for (int i = 0; i < MostBoxesInView; ++i) self.list->boxes.emplace_back(AddBox(ring));
    self.back = page.BackButton();
    self.equip = page.MainButton("Equip");
}

void LoadoutEquipmentOverlay::OnCreate() {
    // The callbacks ask the bank anew at each call, so another catalogue needs no new callbacks,
    // only a Refresh.
    list->CountEntries = [this] { return equipmentListBank_.GetContentCount(); };
    list->Draw = [this](SceneObject& box, int entry) {
        box.Get<EquipmentListBox>()->UpdateDisplayContent(equipmentListBank_.GetListContent(entry));
    };
    list->Chosen.Add(this, [this](const SceneObject& box) { EquipItem(*box.Get<EquipmentListBox>()); });
    previous->Clicked.Add(this, [this] { list->TurnBy(-1); });
    next->Clicked.Add(this, [this] { list->TurnBy(1); });
    // Opening the loadout closes this overlay, because one is open at a time. That makes it the
    // way back.
    back->Clicked.Add(this, [this] { mainMenuManager->ToggleLoadoutOverlay(); });
    equip->Clicked.Add(this, [this] {
        // With an empty catalogue there is no centred box, and the button does nothing.
        if (const SceneObject* box = list->CenteredBox()) EquipItem(*box->Get<EquipmentListBox>());
    });
}

std::vector<EquipmentUI>* LoadoutEquipmentOverlay::CatalogueOf(EquipmentType type) {
    switch (type) {
        case EquipmentType::Character:
            return &characterArray;
        case EquipmentType::PrimaryWeapon:
            return &primaryWeaponArray;
        case EquipmentType::SecondaryWeapon:
            return &secondayWeaponArray;
        case EquipmentType::Item1:
            return &item1Array;
        case EquipmentType::Item2:
            return &item2Array;
    }
    // Reached only by a value outside the cases above. Callers that dereference the result rely on
    // their slots having one of these types.
    return nullptr;
}

void LoadoutEquipmentOverlay::SetEquipmentSlots(const EquipmentTypeButtonComponent& slot) {
    kind->text = NameOfSlot(slot.equipType);
    if (std::vector<EquipmentUI>* catalogue = CatalogueOf(slot.equipType)) SetAndRefreshList(*catalogue);
}

void LoadoutEquipmentOverlay::SetAndRefreshList(std::vector<EquipmentUI>& catalogue) {
    equipmentListBank_.SetEquipmentArray(catalogue);
    // Starts at the first entry. All boxes have to be redrawn even if their places stay the same,
    // since a place now stands for an entry of another catalogue.
    list->Refresh(0);
}

// A piece for which there is no slot leaves the list open.
void LoadoutEquipmentOverlay::EquipItem(const EquipmentListBox& box) {
    const auto& slots = loadoutOverlay->equipmentSlotButtonList;
    // The first slot of the piece's type gets it. This works because each type has one slot, so
    // the slot that was clicked need not be remembered.
    const auto slot = std::ranges::find(slots, box.equip->equipType, [](const auto& one) { return one->equipType; });
    if (slot == slots.end()) return;
    // Passes the catalogue entry itself, not a copy, so the slot sees later changes of its level.
    loadoutOverlay->SetSlot(*box.equip, **slot);
    mainMenuManager->ToggleLoadoutOverlay();
}

void LoadoutEquipmentOverlay::LoadEquipmentInfo(std::vector<EquipmentUI>& catalogue,
                                                const SavedList<EquipmentSaveInfo>& saved) {
    // A profile without this list leaves the whole catalogue as it is.
    if (!saved) return;
    for (EquipmentUI& equip : catalogue) {
        // Matched by name, so the order in the profile does not matter. Of two records with the
        // same name the first counts, and a name that the catalogue lacks is ignored.
        const auto info = std::ranges::find(*saved, equip.equipName, &EquipmentSaveInfo::equipmentName);
        if (info == saved->end()) continue;
        equip.equipLevel = std::max(info->equipmentLevel, 0);
        // Reset before the gain, so that loading twice does not add the experience twice. A saved
        // level 3 with 27 experience becomes level 5 with 7, each time.
        equip.equipExp = 0;
        equip.Gain(info->equipmentExperience);  // older profiles have more of it than a level takes
    }
}

void LoadoutEquipmentOverlay::LoadAllEquipmentInfo() {
    const std::optional<PlayerEquipmentInfoData>& record = *UIDataSaver::currentPlayerEquipmentInfoData;
    // Without a published record, the levels from the catalogues stay.
    if (!record) return;
    LoadEquipmentInfo(primaryWeaponArray, record->primaryWeaponsSaveInfo);
    LoadEquipmentInfo(secondayWeaponArray, record->secondaryWeaponsSaveInfo);
    // Both item catalogues read the same list, because LoadoutOverlay::ItemSaveInfo puts the two
    // into one. Characters are not restored here.
    LoadEquipmentInfo(item1Array, record->itemSaveInfo);
    LoadEquipmentInfo(item2Array, record->itemSaveInfo);
}

void MainMenuManager::ToggleLoadoutEquipmentOverlay() { ShowOverlay<LoadoutEquipmentOverlay>(); }

}  // namespace game
