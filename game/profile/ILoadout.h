#pragma once

#include "game/Game.h"
#include "game/profile/ProfileRecords.h"

namespace game {

// What the profile saves of a loadout. The component that holds the equipment derives from this.
class ILoadout {
public:
    virtual SavedList<std::string> EquipmentsToSave() const = 0;
    virtual SavedList<EquipmentSaveInfo> PrimaryWeaponSaveInfo() const = 0;
    virtual SavedList<EquipmentSaveInfo> SecondaryWeaponSaveInfo() const = 0;
    virtual SavedList<EquipmentSaveInfo> ItemSaveInfo() const = 0;

protected:
    ~ILoadout() = default;
};

}  // namespace game
