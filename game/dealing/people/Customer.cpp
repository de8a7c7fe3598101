#include "game/dealing/people/Customer.h"

#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"
#include "game/dealing/corner/PlayerController.h"

namespace game {

COMPONENT(Customer) { field("dealerToGoTo", &Customer::dealerToGoTo).Help("Who may be a player; none: he waits to be sent"); }

static constexpr float CustomerStep = 0.1f, Near = 2;  // m

std::string_view Customer::Doing() const { return approachDealer_ ? "Goes to his dealer" : "Goes back"; }

void Customer::Begin() {
    if (dealerToGoTo) InitializeCustomer(*dealerToGoTo);
}

void Customer::InitializeCustomer(SceneObject& dealer) {
    dealerToGoTo = dealer;
    if (!startingPos_) startingPos_ = Owner().Position();
    Do(GoToDealer());
}

Routine Customer::GoToDealer() {
    constexpr float DealSeconds = 3;  // with somebody who is no player
    approachDealer_ = true;
    while (dealerToGoTo && Distance(Owner().Position(), dealerToGoTo->Position()) >= Near) {
        Agent().SetDestination(dealerToGoTo->Position());
        co_await Seconds(CustomerStep);
    }
    Agent().ResetPath();
    if (const auto* player = dealerToGoTo ? dealerToGoTo->Get<PlayerController>() : nullptr) {
        auto& talk = *Ref(Owner().Get<DialogueTrigger>());
        talk.actor = dealerToGoTo;
        for (; dealerToGoTo && player->HasGoods(); co_await Seconds(CustomerStep)) talk.SpeakUp();  // until he has time
    }
    co_await Seconds(DealSeconds);
    Do(GoBack());
}

void Customer::OnConversationEnd(SceneObject& dealer) {
    if (dealer.Get<PlayerController>() && ThinksHere() && approachDealer_) Do(GoBack());
}

Routine Customer::GoBack() {
    approachDealer_ = false;
    Agent().SetDestination(*startingPos_);
    while (!HasArrived()) co_await Seconds(CustomerStep);
    RoomClient::Destroy(Owner());
}

void Customer::RunAway() {
    Owner().SetParent(nullptr);
    approachDealer_ = false;
    Do(FleeAndGoBack());
}

Routine Customer::FleeAndGoBack() {
    co_await Flee();
    Do(GoBack());
}

}  // namespace game
