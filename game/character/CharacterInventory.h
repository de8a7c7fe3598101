#pragma once

#include "engine/scene/Assets.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace game {

// A kind of thing that characters of rooms carry.
class CharacterItem : public SettingsAsset {
public:
    std::string displayName;
    Ref<SceneObject> inHand;  // a template: what is seen while it is equipped; none: nothing
    int capacity = 999;       // that one character can have
};

struct ItemAmount {
    Ref<CharacterItem> Item;
    int Amount = 1;
};

// What a player may start with instead of the usual things.
struct Loadout {
    std::string Name;
    std::vector<ItemAmount> Items;  // the first one lies in the hand
};

class CharacterInventory final : public Component {
public:
    static constexpr int DefaultLoadout = -1;

    std::vector<ItemAmount> defaultLoadout;
    std::vector<Loadout> loadouts;

    Event<> OnChanged;
    Event<> OnLoaded;  // it has a loadout anew, and nothing else

    const std::vector<ItemAmount>& Items() const { return items_; }  // in the order in which they came
    int AmountOf(const CharacterItem& item) const;
    int Add(CharacterItem& item, int amount);  // gives what it took, up to the item's capacity
    int Remove(CharacterItem& item, int amount);
    void RemoveAll();
    void LoadDefaultLoadout();  // the chosen one, instead of what it has
    int ChosenLoadout() const { return chosenLoadout_; }
    void ChooseLoadout(int number);  // of `loadouts`, and takes it; any other number: the default one

    void OnStart() override;

private:
    std::vector<ItemAmount> items_;
    int chosenLoadout_ = DefaultLoadout;
};

// What is held together: one item for each hand.
struct ItemSet {
    std::vector<Ref<CharacterItem>> Items;
};

// Of a group, one set is equipped at a time.
struct ItemSetGroup {
    std::string Name;
    std::vector<ItemSet> Sets;
};

// Which items of the inventory beside it a character holds. A set can be equipped while all of its items are there.
class ItemSetManager final : public Component {
public:
    static constexpr int AllGroups = -1;

    std::vector<Ref<CharacterItem>> itemCollection;  // every kind that there is
    std::vector<ItemSetGroup> groups;

    bool Equip(const CharacterItem& item, int group = AllGroups);  // false when no set with it can be
    void UnequipAll();
    const ItemSet* Equipped(int group) const;  // null: nothing
    void UpdateItemSets();                     // after the inventory changed: lets go what is no longer there

    void OnCreate() override;

private:
    bool IsAvailable(const ItemSet& set) const;
    void Show();

    Ref<CharacterInventory> inventory_;
    static constexpr int None = -1;
    std::vector<int> equipped_;  // the number of the set, by group
    std::vector<Ref<SceneObject>> shown_;
};

}  // namespace game
