#pragma once

#include "city/City.h"
#include "city/core/NpcTypes.h"
#include "engine/scene/Assets.h"
#include "engine/scene/SerializableDictionary.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace city {

class GeneralSettingData;

enum class SpawnPlayerType : int32_t { Npc, Car };
std::span<const std::string_view> ChoicesOf(SpawnPlayerType);  // in the words of a player

// Those that can be driven from the start, by the `number` of their CarModel.
enum class StartCar : int32_t { Saloon, Hatchback, Estate, Pickup, Taxi, Van, Lorry };

struct PlayerCarSpawnData {
    int CurrentHealth = 0;
};
struct WeaponSpawnData {
    int Ammo = 0;
};
struct BandCharacterSpawnData {
    bool IsPlayer = false;
    int CurrentHealth = 100;
    city::NpcId NpcId = city::NpcId::Gangster;
    WeaponType CurrentSelectedWeapon = WeaponType::Default;
    SerializableDictionary<WeaponType, WeaponSpawnData> WeaponData;

    std::string NpcIdValue() const;
};

// With whom and what a new player starts.
class PlayerSpawnDataConfig : public SettingsAsset {
public:
    Ref<GeneralSettingData> settings;  // of the city. The menu hides what does nothing with them
    SpawnPlayerType currentSpawnPlayerType = SpawnPlayerType::Npc;
    StartCar selectedCarModel = StartCar::Saloon;
    std::string selectedNpcID;  // unless a character's own data says who the player is
    std::optional<PlayerCarSpawnData> playerCarSpawnData;
    int bandSize = 1;  // with the player
    std::vector<BandCharacterSpawnData> characterDatas;

    const BandCharacterSpawnData* PlayerCharacterData() const;  // null: none
    bool HasCharacterData() const { return bandSize == static_cast<int>(characterDatas.size()); }
};

}  // namespace city
