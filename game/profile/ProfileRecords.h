#pragma once

#include "engine/base/Date.h"
#include "game/Game.h"

#include <map>
#include <vector>

// The three records of a profile, as files and the database hold them. game/accounts/JsonRecord.h reads and writes them.
namespace game {

struct PlayerCurrencyInfoData {
    int PlayerPassportCount = 0, PlayerCoinCount = 0, PlayerExperienceCount = 0, PlayerCurrentLevel = 0;
    std::map<int, bool> ClaimedRewards;  // by their place on the season track
    Date passportSaveTime;
    TimeSpan lastRecordedTimer{};  // until the next passport, as of then
};
void ListMembers(PlayerCurrencyInfoData& record, auto&& member) {
    member("PlayerPassportCount", record.PlayerPassportCount);
    member("PlayerCoinCount", record.PlayerCoinCount);
    member("PlayerExperienceCount", record.PlayerExperienceCount);
    member("PlayerCurrentLevel", record.PlayerCurrentLevel);
    member("ClaimedRewards", record.ClaimedRewards);
    member("passportSaveTime", record.passportSaveTime);
    member("lastRecordedTimer", record.lastRecordedTimer);
}

struct PlayerStats {
    int Kills = 0, Deaths = 0;
    float KD_ratio = 0, Accuracy = 0;
    int Headshots = 0, TotalMoneyEarned = 0, TotalDrugsSold = 0;
    int Exp = 0;  // decides the rank
    int Rank = 0;

    bool operator==(const PlayerStats&) const = default;
};

struct PlayerStatsInfoData : PlayerStats {
    Date SaveTime;
};
void ListMembers(PlayerStatsInfoData& record, auto&& member) {
    member("Kills", record.Kills);
    member("Deaths", record.Deaths);
    member("KD_ratio", record.KD_ratio);
    member("Accuracy", record.Accuracy);
    member("Headshots", record.Headshots);
    member("TotalMoneyEarned", record.TotalMoneyEarned);
    member("TotalDrugsSold", record.TotalDrugsSold);
    member("Exp", record.Exp);
    member("Rank", record.Rank);
    member("SaveTime", record.SaveTime);
}

struct EquipmentSaveInfo {
    std::string equipmentName;
    int equipmentLevel = 0, equipmentExperience = 0;
};
void ListMembers(EquipmentSaveInfo& record, auto&& member) {
    member("equipmentName", record.equipmentName);
    member("equipmentLevel", record.equipmentLevel);
    member("equipmentExperience", record.equipmentExperience);
}

template <typename T>
using SavedList = std::optional<std::vector<T>>;  // a missing one is written as null

struct PlayerEquipmentInfoData {
    SavedList<std::string> playerEquipmentList;  // what each slot of the loadout holds
    SavedList<EquipmentSaveInfo> primaryWeaponsSaveInfo, secondaryWeaponsSaveInfo, itemSaveInfo;
};
void ListMembers(PlayerEquipmentInfoData& record, auto&& member) {
    member("playerEquipmentList", record.playerEquipmentList);
    member("primaryWeaponsSaveInfo", record.primaryWeaponsSaveInfo);
    member("secondaryWeaponsSaveInfo", record.secondaryWeaponsSaveInfo);
    member("itemSaveInfo", record.itemSaveInfo);
}

}  // namespace game
