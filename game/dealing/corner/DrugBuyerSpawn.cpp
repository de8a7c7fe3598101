#include "game/dealing/corner/DrugBuyerSpawn.h"

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/corner/SellPoint.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/people/NPCStateMachine.h"

#include <set>

namespace game {

COMPONENT(DrugBuyerSpawn) {
    using T = DrugBuyerSpawn;
    field("spawnpoints", &T::spawnpoints).Help("Where buyers come from, and go back to");
    field("buyer", &T::buyer).Help("A template that the settings of the room service list");
    field("dealerForHire", &T::dealerForHire).Help("Another one");
    field("mostBuyersInARow", &T::mostBuyersInARow).Range(1, 1000).Help("To a player, before the first one looks for work");
}
ROOM_CALLS(DrugBuyerSpawn) { calls.Add<&DrugBuyerSpawn::SetPointCurrentPlayer>(); }

// For whom it works

void DrugBuyerSpawn::SetPlayer(int32_t playerViewId) {
    Ref(Owner().Get<RoomView>())->Call<&DrugBuyerSpawn::SetPointCurrentPlayer>(RoomTarget::AllBuffered, playerViewId);
}

// The times are the service's, so all peers agree on who was first, in whatever order they hear of it. Of two who are equally
// quick the one with the lower number has it.
void DrugBuyerSpawn::SetPointCurrentPlayer(int32_t playerViewId, const RoomMessage& message) {
    const auto isOfSender = [&](const SceneObject& object) {
        const RoomView* view = object.Get<RoomView>();
        return view && view->OwnerPlayer() == &message.Sender;
    };
    SceneObject* player = RoomView::ObjectOf(playerViewId);
    if (playerViewId != 0 && (!player || !isOfSender(*player))) return Log::Warning("Scene object with View ID not found!");
    const std::pair claim(message.SentAt, message.Sender.ActorNumber());
    const bool isOthers = currentPlayer_ && !isOfSender(*currentPlayer_);
    if (isOthers && (!player || claim > taken_)) return;
    if (isOthers || !currentPlayer_) taken_ = claim;
    SetCurrentPlayer(player);
}

void DrugBuyerSpawn::SetCurrentPlayer(SceneObject* player) {
    currentPlayer_ = player;
    Ref(Owner().Get<SellPoint>())->SetInUse(player != nullptr);
}

// A player who leaves the room takes his object with him.
void DrugBuyerSpawn::OnFrame() {
    if (!currentPlayer_ && Ref(Owner().Get<SellPoint>())->inUse) SetCurrentPlayer(nullptr);
}

bool DrugBuyerSpawn::IsOurs() const {
    const RoomView* view = currentPlayer_ ? currentPlayer_->Get<RoomView>() : nullptr;
    return view && view->IsMine();
}

// Who comes

void DrugBuyerSpawn::StartSpawning() {
    spawnCountLimit_ = SharedRandom().NextInt(1, mostBuyersInARow + 1);
    spawning_.Stop();
    spawning_ = StartRoutine(SpawnBuyers());
}

void DrugBuyerSpawn::StopSpawning() {
    spawning_.Stop();
    spawned_.clear();
    spawnCount_ = 0;
}

void DrugBuyerSpawn::DestroyAllSpawnedCustomers() {
    for (const Ref<SceneObject>& customer : spawned_) {
        if (customer && customer->Get<NPCStateMachine>()->currentNPCType == NPCStateMachine::NPCType::Customer)
            RoomClient::Destroy(*customer);
    }
    StopSpawning();
}

Routine DrugBuyerSpawn::SpawnBuyers() {
    constexpr float Interval = 10;
    for (; IsOurs(); co_await Seconds(Interval)) SpawnOne();
}

// A player talks to one after the other, and the others wait beside him. He is not to be lost in a crowd.
bool DrugBuyerSpawn::HasQueue() const {
    constexpr int MostWaiting = 3;  // or on their way
    return player && std::ranges::count_if(spawned_, [](const Ref<SceneObject>& each) {
                         return each->Get<NPCStateMachine>()->currentState == NPCStateMachine::NPCState::ApproachGoal;
                     }) >= MostWaiting;
}

// The first number that nobody in the street has who works or looks for work, so that a boss tells his people apart.
static int32_t FreeLook() {
    std::set<int32_t> taken;
    for (const EmployeeController* each : Stage::Current().FindAll<EmployeeController>())
        taken.insert(Ref(each->Owner().Get<RoomView>())->CreationValue<int32_t>(0).value_or(0));
    int32_t look = 0;
    while (taken.contains(look)) ++look;
    return look;
}

void DrugBuyerSpawn::SpawnOne() {
    constexpr size_t MostAtOnce = 15;
    SceneObject* seller = Seller();
    std::erase_if(spawned_, [](const Ref<SceneObject>& person) { return !person; });
    const auto* dealer = seller ? seller->Get<PlayerController>() : nullptr;
    if (!seller || (dealer && !dealer->HasGoods())) return;  // the player's employees write to him when they have run out
    if (spawnpoints.empty() || spawned_.size() >= MostAtOnce || HasQueue()) return;
    const int number = SharedRandom().NextInt(0, static_cast<int>(spawnpoints.size()));
    const Vec3 home = spawnpoints[static_cast<size_t>(number)]->Position();
    const bool looksForWork = player && spawnCount_ >= spawnCountLimit_;
    SceneObject* person = looksForWork ? RoomClient::Instantiate(dealerForHire->Name(), home, Identity, {FreeLook()})
                                       : RoomClient::Instantiate(buyer->Name(), home);
    if (!person) return;
    spawned_.emplace_back(person);
    if (player) CountVisitor(looksForWork);
    auto& walker = *Ref(person->Get<NPCStateMachine>());
    walker.goal = seller;
    walker.secondaryGoal = home;
}

// A player who still works here has turned the last one down, and isn't asked again for a while.
void DrugBuyerSpawn::CountVisitor(bool lookedForWork) {
    constexpr int PatienceAfterRefusal = 4;  // times as many buyers come before the next one
    spawnCount_ = lookedForWork ? 0 : spawnCount_ + 1;
    if (lookedForWork) spawnCountLimit_ *= PatienceAfterRefusal;
}

SceneObject* DrugBuyerSpawn::Seller() const {
    if (player) return currentPlayer_.Get();
    for (NPCStateMachine* worker : Owner().GetAllInChildren<NPCStateMachine>()) {
        if (worker->currentNPCType == NPCStateMachine::NPCType::Employee &&
            worker->currentState == NPCStateMachine::NPCState::Dealing)
            return &worker->Owner();
    }
    return nullptr;
}

}  // namespace game
