#include "city/start/PersistData.h"

#include "city/utility/CollectionExtension.h"
#include "engine/scene/Describe.h"

#include <algorithm>
#include <climits>

namespace city {

ASSET(GameConfig) {
    field("defaultAvailableCharacters", &GameConfig::defaultAvailableCharacters);
    field("defaultAvailableWeapons", &GameConfig::defaultAvailableWeapons);
    field("startMoneyValue", &GameConfig::startMoneyValue);
}

ASSET(PersistData) {
    field("availableCharacters", &PersistData::availableCharacters);
    field("availableWeapons", &PersistData::availableWeapons);
    field("selectedCharacters", &PersistData::selectedCharacters);
    field("selectedWeapons", &PersistData::selectedWeapons);
    field("moneyValue", &PersistData::moneyValue);
    field("isInitialzed", &PersistData::isInitialzed);
}

COMPONENT(PersistDataHolder) { field("persistData", &PersistDataHolder::persistData); }

void PersistData::CheckForInitilization(const GameConfig& gameConfig) {
    if (!std::exchange(isInitialzed, true)) moneyValue = gameConfig.startMoneyValue;
    for (const NpcId character : gameConfig.defaultAvailableCharacters) OpenCharacter(character);
    for (const WeaponType weapon : gameConfig.defaultAvailableWeapons) OpenWeapon(weapon);
}

void PersistData::OpenCharacter(NpcId characterType) { CollectionExtension::TryToAdd(availableCharacters, characterType); }

void PersistData::OpenWeapon(WeaponType weaponType) { CollectionExtension::TryToAdd(availableWeapons, weaponType); }

void PersistData::ChangeMoney(int diffValue) {
    moneyValue = static_cast<int>(std::clamp<int64_t>(int64_t{moneyValue} + diffValue, INT_MIN, INT_MAX));
}

}  // namespace city
