/*
 * Answers what equipment is to be saved with the lists of the record that UIDataSaver already
 * holds, so a save that asks here leaves those lists as they were.
 */
#include "game/profile/LoadoutOverlay.h"

#include "engine/scene/Describe.h"
#include "game/profile/UIDataSaver.h"

namespace game {

COMPONENT(LoadoutOverlay) {}

namespace {

// As long as no record is held, this gives a default one.
PlayerEquipmentInfoData Loaded() { return UIDataSaver::currentPlayerEquipmentInfoData->value_or(PlayerEquipmentInfoData()); }

}  // namespace

SavedList<std::string> LoadoutOverlay::EquipmentsToSave() const { return Loaded().playerEquipmentList; }
SavedList<EquipmentSaveInfo> LoadoutOverlay::PrimaryWeaponSaveInfo() const { return Loaded().primaryWeaponsSaveInfo; }
SavedList<EquipmentSaveInfo> LoadoutOverlay::SecondaryWeaponSaveInfo() const { return Loaded().secondaryWeaponsSaveInfo; }
SavedList<EquipmentSaveInfo> LoadoutOverlay::ItemSaveInfo() const { return Loaded().itemSaveInfo; }

}  // namespace game
