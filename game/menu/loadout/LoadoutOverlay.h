#pragma once

#include "game/menu/MainMenuManager.h"
#include "game/menu/loadout/Equipment.h"
#include "game/profile/ILoadout.h"

#include <map>

namespace game {

class LoadoutEquipmentOverlay;

std::string_view NameOfSlot(EquipmentType type);

// The player's five slots. What they hold, and how far each piece has grown, goes into the profile.
class LoadoutOverlay : public MenuOverlay, public ILoadout {
public:
    Ref<LoadoutEquipmentOverlay> loadoutEquipmentOverlay;
    std::vector<Ref<EquipmentTypeButtonComponent>> equipmentSlotButtonList;  // in the order of the slots

    void SetEquipmentSlots();  // from the record that was published last
    void SetSlot(EquipmentUI& equip, const EquipmentTypeButtonComponent& slot);
    void OpenEquipmentMenu(const EquipmentTypeButtonComponent& slot);
    const EquipmentUI* InSlot(const EquipmentTypeButtonComponent& slot) const;  // null while it is empty
    const EquipmentUI* Character();  // one is drawn until he has chosen; null: there is none

    SavedList<std::string> EquipmentsToSave() const override;
    SavedList<EquipmentSaveInfo> PrimaryWeaponSaveInfo() const override;
    SavedList<EquipmentSaveInfo> SecondaryWeaponSaveInfo() const override;
    SavedList<EquipmentSaveInfo> ItemSaveInfo() const override;

    void OnCreate() override;

private:
    void ShowWhatFits(const EquipmentTypeButtonComponent& slot);

    std::map<const EquipmentTypeButtonComponent*, EquipmentUI*> equipmentTransformDictionary_;
};

}  // namespace game
