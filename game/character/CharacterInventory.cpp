/*
 * Keeps what a character carries and which of it is in the hands. Amounts change through Add and
 * Remove, or all at once through RemoveAll and a loadout, and OnChanged follows each real change.
 * ItemSetManager listens to it and lets go of a set as soon as one of its items has run out. It
 * remembers one set number for each group, and Show() builds the things in the hands anew from
 * these numbers.
 */
#include "game/character/CharacterInventory.h"

#include "engine/people/Person.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

ASSET(CharacterItem) {
    field("displayName", &CharacterItem::displayName);
    field("inHand", &CharacterItem::inHand).Help("A template that is seen in the hand while it is equipped");
    field("capacity", &CharacterItem::capacity).Range(0, 1e6).Help("That one character can have");
}
RECORD(ItemAmount) {
    field("Item", &ItemAmount::Item);
    field("Amount", &ItemAmount::Amount).Range(0, 1e6);
}
RECORD(ItemSet) { field("Items", &ItemSet::Items).Help("One for each hand, the right one first"); }
RECORD(ItemSetGroup) {
    field("Name", &ItemSetGroup::Name);
    field("Sets", &ItemSetGroup::Sets);
}
RECORD(Loadout) {
    field("Name", &Loadout::Name);
    field("Items", &Loadout::Items).Help("The first one lies in the hand");
}
COMPONENT(CharacterInventory) {
    field("defaultLoadout", &CharacterInventory::defaultLoadout);
    field("loadouts", &CharacterInventory::loadouts).Help("That its player may choose instead");
}
COMPONENT(ItemSetManager) {
    field("itemCollection", &ItemSetManager::itemCollection).Help("Every kind that there is");
    field("groups", &ItemSetManager::groups);
}

// The inventory

void CharacterInventory::OnStart() {
    // Things that were added before the start are kept, and then no loadout is taken.
    if (items_.empty()) LoadDefaultLoadout();
}

int CharacterInventory::AmountOf(const CharacterItem& item) const {
    // The cast is only for the comparison, since a Ref takes no const item; nothing is changed
    // through it.
    const auto found = std::ranges::find(items_, Ref<CharacterItem>(const_cast<CharacterItem*>(&item)), &ItemAmount::Item);
    return found == items_.end() ? 0 : found->Amount;
}

int CharacterInventory::Add(CharacterItem& item, int amount) {
    // With a capacity of 999 and 990 there, adding 20 takes 9. A negative amount takes nothing,
    // and the inner max keeps the upper limit from falling below 0 when there is already more than
    // the capacity.
    const int taken = std::clamp(amount, 0, std::max(0, item.capacity - AmountOf(item)));
    if (taken == 0) return 0;
    const auto found = std::ranges::find(items_, Ref(item), &ItemAmount::Item);
    if (found == items_.end()) items_.push_back({item, taken});
    else found->Amount += taken;
    OnChanged();
    return taken;
}

int CharacterInventory::Remove(CharacterItem& item, int amount) {
    const auto found = std::ranges::find(items_, Ref(item), &ItemAmount::Item);
    const int given = found == items_.end() ? 0 : std::clamp(amount, 0, found->Amount);
    if (given == 0) return 0;
    found->Amount -= given;
    // No entry stays with an amount of 0. An item that comes back later goes to the end of the
    // order.
    if (found->Amount == 0) items_.erase(found);
    OnChanged();
    return given;
}

void CharacterInventory::RemoveAll() {
    items_.clear();
    OnChanged();
}

void CharacterInventory::LoadDefaultLoadout() {
    items_.clear();
    const bool isDefault = chosenLoadout_ == DefaultLoadout;
    for (const ItemAmount& entry : isDefault ? defaultLoadout : loadouts[chosenLoadout_].Items) {
        // Add raises OnChanged for each entry, so listeners see a half-filled inventory: with A
        // and B in the loadout, an equipped set that needs B is let go when A arrives.
        if (entry.Item) Add(*entry.Item, entry.Amount);
    }
    // Needed for an empty loadout, where no Add has told anybody of the clearing. OnLoaded comes
    // last, when everything is there, so it is the moment to equip something.
    OnChanged();
    OnLoaded();
}

void CharacterInventory::ChooseLoadout(int number) {
    const bool exists = number >= 0 && number < static_cast<int>(loadouts.size());
    // LoadDefaultLoadout uses the number as an index without a check, so it must be valid here.
    chosenLoadout_ = exists ? number : DefaultLoadout;
    LoadDefaultLoadout();
}

// Sets

void ItemSetManager::OnCreate() {
    inventory_ = Owner().Get<CharacterInventory>();
    // One place for each group that exists now; Equip and Show go through these places and not
    // through the groups.
    equipped_.assign(groups.size(), None);
    if (inventory_) inventory_->OnChanged.Add(this, [this] { UpdateItemSets(); });
}

bool ItemSetManager::IsAvailable(const ItemSet& set) const {
    // An empty entry stands for a free hand and doesn't hinder the set.
    return inventory_ &&
           std::ranges::all_of(set.Items, [&](const auto& item) { return !item || inventory_->AmountOf(*item) > 0; });
}

bool ItemSetManager::Equip(const CharacterItem& item, int group) {
    const auto holds = [&](const ItemSet& set) {
        return std::ranges::any_of(set.Items, [&](const auto& each) { return each == &item; }) && IsAvailable(set);
    };
    bool isEquipped = false;
    for (size_t i = 0; i < equipped_.size(); ++i) {
        if (group != AllGroups && group != static_cast<int>(i)) continue;
        // The first available set with the item wins, so the order of the sets decides between one
        // with a single item and one with a pair. Groups without such a set keep what they hold.
        const auto set = std::ranges::find_if(groups[i].Sets, holds);
        if (set == groups[i].Sets.end()) continue;
        equipped_[i] = static_cast<int>(set - groups[i].Sets.begin());
        isEquipped = true;
    }
    if (isEquipped) Show();
    return isEquipped;
}

void ItemSetManager::UnequipAll() {
    std::ranges::fill(equipped_, None);
    Show();
}

const ItemSet* ItemSetManager::Equipped(int group) const {
    const bool exists = group >= 0 && group < static_cast<int>(equipped_.size());
    return exists && equipped_[group] != None ? &groups[group].Sets[equipped_[group]] : nullptr;
}

void ItemSetManager::UpdateItemSets() {
    bool hasChanged = false;
    for (size_t i = 0; i < equipped_.size(); ++i) {
        // None is tested first, because as an index it would lie before the first set.
        if (equipped_[i] == None || IsAvailable(groups[i].Sets[equipped_[i]])) continue;
        equipped_[i] = None;
        hasChanged = true;
    }
    if (hasChanged) Show();
}

void ItemSetManager::Show() {
    constexpr Bone Hands[]{Bone::RightHand, Bone::LeftHand};
    // The list is emptied before anything else, so that a character without a body keeps no
    // references to destroyed things.
    for (const Ref<SceneObject>& shown : std::exchange(shown_, {})) Destroy(shown.Get());
    const Person* person = Owner().Get<Person>();
    if (!person || !person->HasBody()) return;
    for (size_t group = 0; group < equipped_.size(); ++group) {
        const ItemSet* set = Equipped(static_cast<int>(group));
        // Only two items of a set are seen, for the right and the left hand; further ones still
        // count for its availability.
        for (size_t hand = 0; set && hand < std::min(set->Items.size(), std::size(Hands)); ++hand) {
            if (!set->Items[hand] || !set->Items[hand]->inHand) continue;
            SceneObject& anchor = hand == 0 ? person->HandAnchor() : person->BoneObject(Hands[hand]);
            SceneObject& thing = GetStage().Copy(*set->Items[hand]->inHand, &anchor);
            thing.SetLocalPosition(Zero);
            thing.SetLocalRotation(Identity);
            shown_.emplace_back(thing);
        }
    }
}

}  // namespace game
