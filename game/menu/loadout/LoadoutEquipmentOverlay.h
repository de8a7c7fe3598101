#pragma once

#include "game/menu/MainMenuManager.h"
#include "game/menu/loadout/Equipment.h"

namespace game {

class LoadoutOverlay;

// All pieces of equipment there are, and the list in which the player chooses one for a slot.
class LoadoutEquipmentOverlay : public MenuOverlay {
public:
    Ref<LoadoutOverlay> loadoutOverlay;
    std::vector<EquipmentUI> characterArray, primaryWeaponArray, secondayWeaponArray, item1Array, item2Array;

    Ref<CircularList> list;
    Ref<ui::Label> kind;
    Ref<ui::Button> back, equip, previous, next;

    std::vector<EquipmentUI>* CatalogueOf(EquipmentType type);  // null for a number that is no type
    void SetEquipmentSlots(const EquipmentTypeButtonComponent& slot);
    void SetAndRefreshList(std::vector<EquipmentUI>& catalogue);
    void EquipItem(const EquipmentListBox& box);

    // Gives the entries of that name their saved level and experience. The others keep theirs.
    static void LoadEquipmentInfo(std::vector<EquipmentUI>& catalogue, const SavedList<EquipmentSaveInfo>& saved);
    void LoadAllEquipmentInfo();  // from the record that was published last

    void OnCreate() override;

private:
    EquipmentListBank equipmentListBank_;
};

}  // namespace game
