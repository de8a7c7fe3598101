#pragma once

#include "city/City.h"
#include "city/core/NpcTypes.h"
#include "engine/scene/Assets.h"

#include <vector>

namespace city {

// What a new player begins with.
class GameConfig : public SettingsAsset {
public:
    std::vector<NpcId> defaultAvailableCharacters;
    std::vector<WeaponType> defaultAvailableWeapons;
    int startMoneyValue = 0;
};

// A player's progress, for a DataSaver to keep.
class PersistData : public SettingsAsset {
public:
    std::vector<NpcId> availableCharacters;
    std::vector<WeaponType> availableWeapons;
    std::vector<NpcId> selectedCharacters;
    std::vector<WeaponType> selectedWeapons;
    int moneyValue = 0;
    bool isInitialzed = false;  // saved files spell it so

    // Gives the first money once, and each time the default characters and weapons that are missing.
    void CheckForInitilization(const GameConfig& gameConfig);
    void OpenCharacter(NpcId characterType);
    void OpenWeapon(WeaponType weaponType);
    void ChangeMoney(int diffValue);
};

class PersistDataHolder : public Component {
public:
    Ref<PersistData> persistData;
};

}  // namespace city
