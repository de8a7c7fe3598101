/*
 * Declares the data of chest rewards, shop goods and equipment, with the enums that sort them.
 * Rewards and goods are assets of their own, and a list asset refers to them by Ref, so one entry
 * can stand in several lists. Equipment is a component instead, and so belongs to a scene object.
 */
#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

// What chests, the season track and the shop offer. Nothing in them is computed.
namespace game {

enum class CurrencyTypes { Passport, Coin, ChestTickets, Experience, RealMoney };
enum class ChestRewardType { Coin, PrimaryWeapon, SecondaryWeapon, Item, Character };
enum class EquipmentType { Character, PrimaryWeapon, SecondaryWeapon, Item1, Item2 };
enum class ShopItemType { PrimaryWeapon, SecondaryWeapon, Item, Passport, Character, Bundle };

struct ChestRewardSO : SettingsAsset {
    ChestRewardType rewardType = ChestRewardType::Coin;
    int minLevelToGet = 0, minNumberOfRewards = 0, maxNumberOfRewards = 0;
    std::string rewardName;
    Ref<const SceneObject> rewardImage;  // a template
    int coinNumber = 0;
};

struct ChestRewardListSO : SettingsAsset {
    std::vector<Ref<ChestRewardSO>> rewardsList;
};

struct ShopItemSO : SettingsAsset {
    int id = 0;
    std::string itemName;
    Ref<const SceneObject> image;  // a template
    // In the unit that currency names. As a float it can hold a fraction, unlike the player's int
    // counters.
    float price = 0;
    ShopItemType shopItemType = ShopItemType::PrimaryWeapon;
    CurrencyTypes currency = CurrencyTypes::Passport;
};

struct ShopItemListSO : SettingsAsset {
    std::vector<Ref<ShopItemSO>> shopItemList;
};

struct EquipmentItemSO : Component {
    int id = 0;
    std::string itemName;
    Ref<const SceneObject> image;  // a template
};

}  // namespace game
