#pragma once

#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <optional>

namespace engine {
class AudioClip;
class SceneObject;
class Texture;
}  // namespace engine

namespace game {

class PlayerInventoryModule;

// A kind of thing that one can carry: content/World/Items. What a player has is an Item, which names its kind by the hash of
// `uniqueName`. So that name never changes; the file's may.
class ItemSO : public SettingsAsset {
public:
    enum class Rarity : int32_t { None, Common, Rare, Unique };
    enum class WeaponType : int32_t { Item, Handgun, HeavyGun, AssaultRifle };

    std::string uniqueName;
    Ref<SceneObject> modelPrefab;  // what lies on the ground, and the picture on screens
    int32_t stackSize = 1;         // in one slot
    std::string tooltipText;
    Rarity rarity = Rarity::None;
    int32_t price = 0;      // of a full stack: one buys no less
    int32_t sellPrice = 0;  // of a single one
    WeaponType weaponType = WeaponType::Item;

    // They are loaded when a stage first asks. Two with one name or hash are an error, and then nothing has a kind.
    static ItemSO* GetItemSO(int32_t hash);  // null when there is none
    static void Load();

    int32_t PriceFor(int32_t amount) const;  // that a stand pays
    virtual std::string GetTooltipText() const;
    virtual float FreshShelfLife() const { return 0; }  // s
};

class AmmoItemSO final : public ItemSO {
public:
    float damage = 0;  // only kept, like the next two
};
class CompanionItemSO final : public ItemSO {
public:
    std::string companionNote;
};
class OutfitItemSO final : public ItemSO {
public:
    std::string outfitStyle;
};

// Its three operations run in this order. The last one does on every client.
class UseableItemSO : public ItemSO {
public:
    float cooldownInSeconds = 0;
    std::string cooldownTag;  // all that have the same one share their pause

    virtual bool CanBeUsed(const PlayerInventoryModule& playerInventory, int slotIndex) const;
    virtual void Use(PlayerInventoryModule& playerInventory, int slotIndex) const;
    virtual void OnUsed(PlayerInventoryModule& /*playerInventory*/) const {}
};

class ConsumableItemSO final : public UseableItemSO {
public:
    int32_t nutrition = 0;
    float shelfLifeInSeconds = 0;

    std::string GetTooltipText() const override;
    float FreshShelfLife() const override { return shelfLifeInSeconds; }
    void Use(PlayerInventoryModule& playerInventory, int slotIndex) const override;
};

class WeaponItemSO final : public UseableItemSO {
public:
    Ref<AmmoItemSO> requiredAmmo;  // none: it needs none
    bool automatic = false;        // it goes on firing while the trigger is held
    Ref<AudioClip> shotSound;

    std::string GetTooltipText() const override;
    bool HasRounds(const PlayerInventoryModule& playerInventory, int atLeast = 1) const;
    bool CanBeUsed(const PlayerInventoryModule& playerInventory, int slotIndex) const override;
    void Use(PlayerInventoryModule& playerInventory, int slotIndex) const override;
    void OnUsed(PlayerInventoryModule& playerInventory) const override;
};

// What all things share: content/World/Items/Configuration.asset.
class ConfigurationSO final : public SettingsAsset {
public:
    Ref<SceneObject> itemDropPrefab;  // with an ItemDrop
    Color commonColor, rareColor, uniqueColor;

    std::optional<Color> ColorOf(ItemSO::Rarity rarity) const;
    static const char* NameOf(ItemSO::Rarity rarity);  // empty, as there is no colour, for None

    static ConfigurationSO& Instance();  // throws when there is none
};

}  // namespace game
