#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"
#include "game/profile/ProfileRecords.h"

namespace game {

// What the profile asks of the loadout screen. There is no such screen yet, so it gives back what was loaded.
class LoadoutOverlay : public Component {
public:
    SavedList<std::string> EquipmentsToSave() const;
    SavedList<EquipmentSaveInfo> PrimaryWeaponSaveInfo() const;
    SavedList<EquipmentSaveInfo> SecondaryWeaponSaveInfo() const;
    SavedList<EquipmentSaveInfo> ItemSaveInfo() const;
};

}  // namespace game
