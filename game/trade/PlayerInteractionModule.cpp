/*
 * Lets a player use what lies before him, buy, sell, and play the slot machine. His own side
 * checks what it can, shows a message and sends a command; the server checks again from its own
 * state before it changes things or money, and answers with calls that show messages or reels.
 * OnFrame leads to CmdInteract, AddItem to CmdAddItem, RemoveItem to CmdRemoveItem and RemoveMoney
 * to CmdRemoveMoney.
 */
#include "game/trade/PlayerInteractionModule.h"

#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "game/rig/Aim.h"
#include "game/screens/Attention.h"
#include "game/screens/Money.h"
#include "game/trade/ItemShopInteraction.h"
#include "game/trade/SlotMachineManager.h"
#include "game/trade/UIMessage.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(PlayerInteractionModule) {}
NETWORKED(PlayerInteractionModule, "PlayerInteractionModule") {
    using T = PlayerInteractionModule;
    net.Command<&T::CmdInteract>();
    net.Command<&T::CmdAddItem>();
    net.Command<&T::CmdRemoveItem>();
    net.Command<&T::CmdRemoveMoney>();
    net.CallToOne<&T::RpcAddMoney>();
    net.Call<&T::RpcSpin>();
    net.CallToOne<&T::RpcTaken>();
}

PlayerInventoryModule& PlayerInteractionModule::Things() const { return *Ref(Owner().Get<PlayerInventoryModule>()); }
NetPlayer& PlayerInteractionModule::Player() const { return *Ref(Owner().Get<NetPlayer>()); }

bool PlayerInteractionModule::HasHandsFree() const {
    const Situation* now = Owner().Get<Situation>();
    return !Player().IsDead() && !(now && (now->inCar || now->usesParachute));
}

// Interaction

namespace {

constexpr const char* HandsFull = "You can't carry any more";
constexpr float Reach = 2.6f;  // metres from the chest, which leaves 2 on the ground

}  // namespace

// Triggers that nobody can use are in nobody's way, and neither are players.
SceneObject* PlayerInteractionModule::Raycast(const Vec3& position, const Vec3& forward) const {
    // Leaves out the player's own layer, so the ray can't end at himself or at others on it.
    const QueryFilter things{.Layers = ~(1u << Owner().Layer()), .WorldOf = &Owner()};
    // The first Interactable wins, unless something solid comes before it: a trigger of no use is
    // passed through, a wall ends the search.
    for (const Hit& hit : CastRayAll(position, forward, Reach, things)) {
        if (hit.Object->Get<Interactable>()) return hit.Object;
        if (!hit.Collider->IsTrigger()) return nullptr;
    }
    return nullptr;
}

// Nobody has to aim at an apple: of what is in reach and not behind something else, it is what lies most nearly ahead.
SceneObject* PlayerInteractionModule::FindInView() const {
    // 0.5 is the cosine of 60 degrees, so a thing has to lie less than that to either side.
    constexpr float Widest = 0.5f;  // the cosine of the angle to the side
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const Vec3 chest = Aim::ChestOf(Owner());
    SceneObject* best = nullptr;
    float bestAhead = Widest;
    for (const Collider* near : OverlapSphere(chest, Reach, {.WorldOf = &Owner()})) {
        SceneObject& object = near->Owner();
        if (!camera || !object.Get<Interactable>()) continue;
        const Vec3 way = object.ToWorld(near->Center()) - chest;
        // Height is taken out of both directions, so something on the ground right ahead scores 1,
        // as it would at eye level.
        const float ahead = Dot(Normalized(Flat(way)), Normalized(Flat(camera->Owner().Forward())));
        // The ray has to arrive at this very object, or it could be chosen through a wall.
        if (ahead > bestAhead && Raycast(chest, way) == &object) best = &object, bestAhead = ahead;
    }
    return best;
}

void PlayerInteractionModule::OnFrame() {
    if (!isLocalPlayer()) return;
    // Looked for anew each frame, and cleared while he is dead, drives, hangs on a parachute or
    // has his attention taken.
    currentInteractable = HasHandsFree() && Attention::IsFree() ? FindInView() : nullptr;
    if (!currentInteractable) return;
    Situation& now = *Ref(Owner().Get<Situation>());
    now.Reach(Usable::Thing);
    if (!now.WantsToUse(Usable::Thing)) return;
    const ItemDrop* stack = currentInteractable->Get<ItemDrop>();
    // Asked here so that he is told why nothing happens, and no command goes out.
    if (stack && !Things().PossibleToAdd(stack->item, stack->amount)) return UIMessage::ShowMessage(HandsFull);
    const Vec3 chest = Aim::ChestOf(Owner());
    const Collider* collider = currentInteractable->Get<Collider>();
    // The thing reacts here at once, before the server has answered.
    currentInteractable->Get<Interactable>()->OnClientInteract(Things());
    Send<&PlayerInteractionModule::CmdInteract>(chest, currentInteractable->ToWorld(collider->Center()) - chest);
}

// He may be ahead of what the server has heard, but not on the other side of a wall.
void PlayerInteractionModule::CmdInteract(const Vec3& position, const Vec3& forward) {
    constexpr float Ahead = 3;  // m
    const Vec3 chest = Aim::ChestOf(Owner());
    const QueryFilter walls{.Layers = ~(1u << Owner().Layer()), .Triggers = false, .WorldOf = &Owner()};
    if (!HasHandsFree() || Distance(position, chest) > Ahead || CastLine(chest, position, walls)) return;
    // The thing itself isn't sent: the server finds it again with the same kind of ray.
    const SceneObject* found = Raycast(position, forward);
    if (!found) return;
    const Ref<ItemDrop> stack = found->Get<ItemDrop>();
    // Noted before the interaction, which can empty or remove the stack.
    const Item item = stack ? *stack->item : Item();
    const int32_t amount = stack ? *stack->amount : 0;
    found->Get<Interactable>()->OnServerInteract(Things());
    // Of 5 apples, taking all 5 is reported; if 2 stay behind, no message is sent.
    const bool isTaken = amount > 0 && (!stack || stack->amount == 0);
    if (isTaken) Send<&PlayerInteractionModule::RpcTaken>(&Player(), item, amount);
}

void PlayerInteractionModule::RpcTaken(NetPlayer*, const Item& item, int32_t amount) {
    if (const ItemSO* kind = item.Kind()) UIMessage::ShowMessage(fmt::format("Item: {} {}x taken", kind->uniqueName, amount));
}

// Trade

bool PlayerInteractionModule::HasMoneyFor(int32_t price) const {
    const bool isEnough = Player().funds >= price;
    if (!isEnough) UIMessage::ShowMessage("Not enough funds");
    return isEnough;
}

void PlayerInteractionModule::AddItem(const ItemSO& kind) {
    const Item item = Item::Of(kind.uniqueName, kind.FreshShelfLife());
    // This check and the next tell him why he gets nothing and spare a useless command; CmdAddItem
    // makes its own.
    if (!HasMoneyFor(kind.price)) return;
    if (!Things().PossibleToAdd(item, kind.stackSize)) return UIMessage::ShowMessage(HandsFull);
    UIMessage::ShowMessage(fmt::format("Item: {} {}x purchased", kind.uniqueName, kind.stackSize));
    Send<&PlayerInteractionModule::CmdAddItem>(&Things(), kind.price, item, kind.stackSize);
}

void PlayerInteractionModule::CmdAddItem(PlayerInventoryModule* player, int32_t itemPrice, const Item& item, int32_t amount) {
    const ItemSO* kind = item.Kind();
    // Reads kind, so the test for null below has to come before the stands are asked.
    const auto sellsIt = [&](const ItemShopInteraction* stand) { return stand->Sells(*kind); };
    if (player != &Things() || !kind || std::ranges::none_of(TradingPlace::Near<ItemShopInteraction>(Owner()), sellsIt)) return;
    if (itemPrice != kind->price || amount < 1 || amount > kind->stackSize) return;
    // Made anew from the kind, so the shelf life is the server's and not the one that was sent.
    const Item fresh = Item::Of(kind->uniqueName, kind->FreshShelfLife());
    // Room is checked before the money goes, so nobody pays for what he can't carry.
    if (player->PossibleToAdd(fresh, amount) && Player().Pay(kind->price)) player->Add(fresh, amount);
}

void PlayerInteractionModule::RemoveItem(int32_t slotIndex) {
    const ItemSlot& sold = Things().slots[slotIndex];
    const ItemSO* kind = sold.Holds();
    if (!kind) return;
    const int32_t price = kind->PriceFor(sold.amount);
    UIMessage::ShowMessage(fmt::format("Item: {} {}x sold for{}", kind->uniqueName, sold.amount, MoneyText(price)));
    // Has to be sent first: CmdRemoveItem pays for what this has taken out of the slot.
    Things().Send<&PlayerInventoryModule::CmdDropAndRemoveItem>(slotIndex, /*remove=*/true);
    Send<&PlayerInteractionModule::CmdRemoveItem>(&Things(), &Player(), price, sold.Item, sold.amount);
}

// The stand pays for what has just gone, and once.
void PlayerInteractionModule::CmdRemoveItem(PlayerInventoryModule* player, NetPlayer* giveFunds, int32_t, const Item&,
                                            int32_t) {
    if (player != &Things() || giveFunds != &Player() || TradingPlace::Near<ItemShopInteraction>(Owner()).empty()) return;
    // The price, item and amount that were sent stay unread; if nothing was removed, nothing is
    // earned.
    const ItemSlot sold = player->TakeRemoved();
    if (const ItemSO* kind = sold.Holds()) Player().Earn(kind->PriceFor(sold.amount));
}

// Money

void PlayerInteractionModule::AddMoney(int32_t amount) {
    // Meant for the server, where DroppedMoney calls it: the funds change here, and the call below
    // just brings the message.
    Player().Earn(amount);
    Send<&PlayerInteractionModule::RpcAddMoney>(&Player(), amount);
}

// The funds come by themselves.
void PlayerInteractionModule::RpcAddMoney(NetPlayer*, int32_t amount) {
    UIMessage::ShowMessage(fmt::format("Amount: {} added", MoneyText(amount)));
}

bool PlayerInteractionModule::RemoveMoney(int32_t amount) {
    if (!HasMoneyFor(amount)) return false;
    UIMessage::ShowMessage(fmt::format("Amount: {} removed", MoneyText(amount)));
    Send<&PlayerInteractionModule::CmdRemoveMoney>(&Things(), amount);
    // True means that the request went out, not that the server has taken the money.
    return true;
}

// Stake and prize are booked at once. The player sees the reels turn until they show what they have shown here already.
void PlayerInteractionModule::CmdRemoveMoney(PlayerInventoryModule* player, int32_t amount) {
    const SlotMachineManager* machine = SlotMachineManager::NextTo(Owner());
    // Pay stands last because it takes the money: each test before it has to pass first.
    if (player != &Things() || !HasHandsFree() || !machine || !machine->Takes(amount) || !Player().Pay(amount)) return;
    const std::vector<int32_t> reels = machine->Draw();
    const int32_t prize = machine->PrizeFor(reels);
    Player().Earn(prize);
    Send<&PlayerInteractionModule::RpcSpin>(reels, prize);
}

void PlayerInteractionModule::RpcSpin(const std::vector<int32_t>& reels, int32_t prize) {
    // The player himself has a machine in use; for those who watch, it is looked up by where he
    // stands.
    SlotMachineManager* machine = isLocalPlayer() ? SlotMachineManager::inUse->Get() : SlotMachineManager::NextTo(Owner());
    if (!machine) return;
    isLocalPlayer() ? machine->Spin(reels, prize) : machine->Watch(Player(), reels);
}

}  // namespace game
