#include "game/items/PlayerInventoryModule.h"

#include "engine/audio/AudioSource.h"
#include "engine/base/Json.h"
#include "engine/base/Random.h"
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "game/combat/Projectile.h"
#include "game/items/ItemDrop.h"
#include "game/world/Leftovers.h"

namespace game {

RECORD(FirstThing) {
    field("item", &FirstThing::item);
    field("amount", &FirstThing::amount).Range(1, 1'000'000);
}
COMPONENT(PlayerInventoryModule) {
    using T = PlayerInventoryModule;
    field.Base<Inventory>();
    field.Order(20);  // it is known whether the player aims
    field("bulletPrefab", &T::bulletPrefab);
    field("rocketPrefab", &T::rocketPrefab);
    field("audioSource", &T::audioSource).Help("From which its shots are heard");
    field("firstThings", &T::firstThings).Help("Of a new player");
}
NETWORKED(PlayerInventoryModule, "Mallowin.InventorySystem.PlayerInventoryModule") {
    using T = PlayerInventoryModule;
    net.Collection(&T::itemCooldowns_);
    net.Command<&T::CmdInventoryMerge>();
    net.Command<&T::CmdInventorySplit>();
    net.Command<&T::CmdSwapInventoryInventory>();
    net.Command<&T::CmdDropItem>();
    net.Command<&T::CmdDropAndRemoveItem>();
    net.Command<&T::CmdUseItem>();
    net.Command<&T::CmdAim>();
    net.Command<&T::CmdShootBullet>();
    net.Command<&T::CmdShootRocket>();
    net.Call<&T::RpcOnItemUsed>();
    net.Call<&T::RpcBulletFired>();
    net.Call<&T::RpcRocketFired>();
}

namespace {

bool Accepts(int32_t slot, const ItemSO* kind) {
    switch (slot) {
        case PlayerInventoryModule::WeaponSlot:
            return dynamic_cast<const WeaponItemSO*>(kind) != nullptr;
        case PlayerInventoryModule::AmmoSlot:
            return dynamic_cast<const AmmoItemSO*>(kind) != nullptr;
        case PlayerInventoryModule::OutfitSlot:
            return dynamic_cast<const OutfitItemSO*>(kind) != nullptr;
        case PlayerInventoryModule::CompanionSlot:
            return dynamic_cast<const CompanionItemSO*>(kind) != nullptr;
        default:
            return true;
    }
}

// Of the special slots, the one that is made for it.
std::optional<int32_t> PlaceFor(const ItemSO& kind) {
    for (int32_t slot = 0; slot < Inventory::SpecialSlots; ++slot) {
        if (Accepts(slot, &kind)) return slot;
    }
    return std::nullopt;
}

}  // namespace

// What is kept: [[slot, hash, amount, shelf life], …]

void PlayerInventoryModule::LoadInventory() {
    slots.Clear();
    for (int32_t i = 0; i < SlotCount; ++i) slots.Add({});
}

void PlayerInventoryModule::Restore(const Account& account) {
    LoadInventory();
    if (account.Slots.empty()) return TakeFirstThings();
    const std::optional<Json> kept = Json::Parse(account.Slots);
    if (!kept || !kept->IsArray()) throw std::runtime_error("the slots of an account are damaged");
    for (const Json& entry : kept->Items()) {
        const auto values = entry.Items();
        const auto number = [&](size_t index) { return index < values.size() ? values[index].AsInt().value_or(-1) : -1; };
        if (values.size() != 4 || number(0) < 0 || number(0) >= SlotCount || !values[1].AsInt() || number(2) < 1)
            throw std::runtime_error("the slots of an account are damaged");
        slots.Set(number(0), {{*values[1].AsInt(), values[3].AsFloat().value_or(0)}, number(2)});
    }
}

// Each goes into the special slot that is made for it, if that is free.
void PlayerInventoryModule::TakeFirstThings() {
    for (const auto& [kind, amount] : firstThings) {
        const Item item = Item::Of(kind->uniqueName, kind->FreshShelfLife());
        const std::optional<int32_t> place = PlaceFor(*kind);
        if (place && slots[*place].amount < 1) slots.Set(*place, {item, amount});
        else Add(item, amount);
    }
}

void PlayerInventoryModule::Save(Account& account) const {
    Json kept = Json::Array();
    for (int32_t i = 0; i < std::ssize(slots); ++i) {
        const auto& [item, amount] = slots[i];
        if (amount > 0) kept.Add(Json::Array({i, item.hash, amount, item.currentShelfLifeInSeconds}));
    }
    account.Slots = kept.Write();
}

// The player's client

void PlayerInventoryModule::Move(int32_t from, int32_t to, bool isHalf) {
    if (!IsMove(from, to)) return;
    const bool areAlike = slots[from].amount > 0 && slots[to].amount > 0 && slots[from].Item == slots[to].Item;
    if (areAlike) Send<&PlayerInventoryModule::CmdInventoryMerge>(from, to);
    else if (isHalf) Send<&PlayerInventoryModule::CmdInventorySplit>(from, to);
    else Send<&PlayerInventoryModule::CmdSwapInventoryInventory>(from, to);
}

void PlayerInventoryModule::UseOrWear(int32_t slotIndex) {
    const ItemSO* kind = slotIndex < SpecialSlots ? nullptr : slots[slotIndex].Holds();
    if (!kind) return;
    if (dynamic_cast<const WeaponItemSO*>(kind)) TakeInHand(slotIndex);
    else if (const std::optional<int32_t> place = PlaceFor(*kind)) Move(slotIndex, *place);
    else if (dynamic_cast<const UseableItemSO*>(kind)) Send<&PlayerInventoryModule::CmdUseItem>(slotIndex);
}

void PlayerInventoryModule::TakeInHand(int32_t slotIndex) {
    const auto* weapon = slots[slotIndex].Holds<WeaponItemSO>();
    if (!weapon) return;
    Move(slotIndex, WeaponSlot);
    if (weapon->HasRounds(*this)) return;
    if (const std::optional<int32_t> rounds = FindRounds(*weapon)) Move(*rounds, AmmoSlot);
}

std::optional<int32_t> PlayerInventoryModule::FindRounds(const WeaponItemSO& weapon) const {
    for (int32_t i = SpecialSlots; i < std::ssize(slots); ++i) {
        if (weapon.requiredAmmo && slots[i].Holds<AmmoItemSO>() == weapon.requiredAmmo) return i;
    }
    return std::nullopt;
}

int PlayerInventoryModule::CountFurtherRounds(const WeaponItemSO& weapon) const {
    int count = 0;
    for (int32_t i = SpecialSlots; i < std::ssize(slots); ++i) {
        if (weapon.requiredAmmo && slots[i].Holds<AmmoItemSO>() == weapon.requiredAmmo) count += slots[i].amount;
    }
    return count;
}

// Moves

bool PlayerInventoryModule::IsMove(int32_t from, int32_t to) const {
    const auto isSlot = [&](int32_t index) { return index >= 0 && index < std::ssize(slots); };
    return isSlot(from) && isSlot(to) && from != to;
}

void PlayerInventoryModule::CmdInventoryMerge(int32_t from, int32_t to) {
    if (!IsMove(from, to)) return;
    ItemSlot source = slots[from], target = slots[to];
    if (source.amount < 1 || target.amount < 1 || !(source.Item == target.Item)) return;
    source.DecreaseBy(target.IncreaseBy(source.amount));
    slots.Set(from, source);
    slots.Set(to, target);
}

void PlayerInventoryModule::CmdInventorySplit(int32_t from, int32_t to) {
    if (!IsMove(from, to) || slots[from].amount < 2 || slots[to].amount > 0) return;
    ItemSlot source = slots[from];
    const ItemSlot half{source.Item, source.DecreaseBy(source.amount / 2)};
    slots.Set(from, source);
    slots.Set(to, half);
}

void PlayerInventoryModule::CmdSwapInventoryInventory(int32_t from, int32_t to) {
    if (!IsMove(from, to) || !Accepts(to, slots[from].Item.Kind())) return;
    const ItemSlot source = slots[from], target = slots[to];
    slots.Set(from, target);
    slots.Set(to, source);
}

void PlayerInventoryModule::CmdDropAndRemoveItem(int32_t index, bool remove) {
    if (index >= SpecialSlots && index < std::ssize(slots) && slots[index].amount > 0) DropItemAndClearSlot(index, remove);
}

void PlayerInventoryModule::DropItemAndClearSlot(int32_t slotIndex, bool remove) {
    const ItemSlot slot = slots[slotIndex];
    slots.Set(slotIndex, {slot.Item, 0});
    if (remove) removed_ = slot;
    else DropItem(slot.Item, slot.amount);
}

void PlayerInventoryModule::DropItem(const Item& item, int32_t amount) {
    constexpr float Furthest = 2;  // m
    const float angle = SharedRandom().NextFloat(0, 2 * Pi), distance = Furthest * std::sqrt(SharedRandom().NextFloat());
    const Vec3 place = GroundBeside(Owner(), Vec3(std::cos(angle), 0, std::sin(angle)) * distance);
    SceneObject& made = Make(*ConfigurationSO::Instance().itemDropPrefab, place);
    ItemDrop& drop = *Ref(made.Get<ItemDrop>());
    drop.item = item;
    drop.amount = amount;
    Leftovers::Add(made, *this);
}

// Use

void PlayerInventoryModule::CmdUseItem(int32_t slotIndex) {
    if (slotIndex < 0 || slotIndex >= std::ssize(slots)) return;
    const UseableItemSO* kind = slots[slotIndex].Holds<UseableItemSO>();
    if (kind && kind->CanBeUsed(*this, slotIndex)) kind->Use(*this, slotIndex);
}

void PlayerInventoryModule::RpcOnItemUsed(const Item& item) {
    if (const auto* kind = dynamic_cast<const UseableItemSO*>(item.Kind())) kind->OnUsed(*this);
}

// That of a shot is over before it would be read, and everybody would hear of each.
void PlayerInventoryModule::SetCooldown(int32_t tagHash, float seconds) {
    constexpr float ShortestSent = 1;
    const double end = std::max(EndOfCooldown(tagHash), NetworkTime()) + seconds;
    if (isServer() && seconds >= ShortestSent) itemCooldowns_.Set(tagHash, end);
    else localCooldowns_[tagHash] = end;
}

float PlayerInventoryModule::GetCooldown(int32_t tagHash) const {
    return static_cast<float>(std::max(0.0, EndOfCooldown(tagHash) - NetworkTime()));
}

double PlayerInventoryModule::EndOfCooldown(int32_t tagHash) const {
    const double* sent = itemCooldowns_.Find(tagHash);
    const auto own = localCooldowns_.find(tagHash);
    return std::max(sent ? *sent : 0, own == localCooldowns_.end() ? 0 : own->second);
}

void PlayerInventoryModule::OnFrame() {
    if (isServer()) Age();
    if (!isClient() || slots.empty()) return;
    ShowWeapon();
    if (isLocalPlayer()) PullTrigger();
}

// Food is thrown away at the first round after its time.
void PlayerInventoryModule::Age() {
    constexpr double Interval = 60;  // s
    if (lastAgeing_ == 0) lastAgeing_ = NetworkTime();
    if (NetworkTime() < lastAgeing_ + Interval) return;
    lastAgeing_ += Interval;
    for (int32_t i = 0; i < std::ssize(slots); ++i) {
        ItemSlot slot = slots[i];
        if (!slot.Holds<ConsumableItemSO>()) continue;
        if (slot.Item.currentShelfLifeInSeconds > 0) slot.Item.currentShelfLifeInSeconds -= Interval;
        else slot = {};
        slots.Set(i, slot);
    }
}

}  // namespace game
