/*
 * Describes the data a player starts with, namely the way of starting, the car, the band and its
 * health and ammunition, and sets the range of the numbers. Some rows are shown only when the
 * linked general settings give them a meaning. Two lookups read the finished data, one for a
 * member's NPC name and one for the member who is the player.
 */
#include "city/player/PlayerSpawnDataConfig.h"

#include "city/player/GeneralSettingData.h"
#include "city/utility/EnumMembers.h"
#include "engine/scene/Describe.h"

namespace city {

std::span<const std::string_view> ChoicesOf(SpawnPlayerType) {
    // Static, because the returned span only points at the array and must outlive the call.
    static constexpr std::string_view Names[] = {"OnFoot", "Car"};
    return Names;
}

RECORD(PlayerCarSpawnData) { field("CurrentHealth", &PlayerCarSpawnData::CurrentHealth).Range(0, 100000); }
RECORD(WeaponSpawnData) { field("Ammo", &WeaponSpawnData::Ammo).Range(0, 10000); }
RECORD(BandCharacterSpawnData) {
    field("IsPlayer", &BandCharacterSpawnData::IsPlayer);
    field("CurrentHealth", &BandCharacterSpawnData::CurrentHealth).Range(0, 100000);
    field("NpcId", &BandCharacterSpawnData::NpcId);
    field("CurrentSelectedWeapon", &BandCharacterSpawnData::CurrentSelectedWeapon);
    field("WeaponData", &BandCharacterSpawnData::WeaponData);
}
// Who flies or rides along has neither a car nor friends.
static bool IsSomebody(const PlayerSpawnDataConfig& config) { return !config.settings || config.settings->PlayerSelected(); }
// Without settings both halves hold, so the band row shows in a config that is not linked yet.
static bool CanHaveBand(const PlayerSpawnDataConfig& config) {
    return IsSomebody(config) &&
           !(config.settings && config.settings->playerControllerType == PlayerControllerType::BuiltInCustom);
}

ASSET(PlayerSpawnDataConfig) {
    field("settings", &PlayerSpawnDataConfig::settings).Help("Those of the city's plan");
    field("currentSpawnPlayerType", &PlayerSpawnDataConfig::currentSpawnPlayerType)
        .ShowIf(IsSomebody)
        .Label("You start")
        .Help("On foot or in a car");
    field("selectedCarModel", &PlayerSpawnDataConfig::selectedCarModel)
        .ShowIf([](const PlayerSpawnDataConfig& config) {
            return IsSomebody(config) && config.currentSpawnPlayerType == SpawnPlayerType::Car;
        })
        .Label("Your car")
        .Help("Once you drive, you can take any other");
    field("selectedNpcID", &PlayerSpawnDataConfig::selectedNpcID);
    field("playerCarSpawnData", &PlayerSpawnDataConfig::playerCarSpawnData);
    field("bandSize", &PlayerSpawnDataConfig::bandSize)
        .ShowIf(CanHaveBand)
        .Range(1, 4)
        .Label("People in your band")
        .Help("You, and those who fight at your side. With 1 you are alone");
    field("characterDatas", &PlayerSpawnDataConfig::characterDatas)
        .Help("Who they are. It counts when there are as many as the band");
}

std::string BandCharacterSpawnData::NpcIdValue() const { return EnumExtension::GetName(NpcId); }

// The first member marked IsPlayer wins if several are, and an empty band or one with no mark
// gives null. The pointer leads into characterDatas, so don't keep it across changes to that list.
const BandCharacterSpawnData* PlayerSpawnDataConfig::PlayerCharacterData() const {
    const auto found = std::ranges::find_if(characterDatas, &BandCharacterSpawnData::IsPlayer);
    return found != characterDatas.end() ? &*found : nullptr;
}

}  // namespace city
