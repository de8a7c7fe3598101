#include "game/dealing/people/Dealer.h"

#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(Dealer) {}

static constexpr float DealerStep = 0.5f;

void Dealer::InitializeDealer(SceneObject& player) {
    player_ = player;
    Owner().SetParent(nullptr);
    if (ThinksHere()) Do(Approach());
}

Routine Dealer::Approach() {
    constexpr float Near = 2;  // m
    while (player_ && Distance(Owner().Position(), player_->Position()) >= Near) {
        Agent().SetDestination(player_->Position());
        co_await Seconds(DealerStep);
    }
    Agent().ResetPath();
    auto& talk = *Ref(Owner().Get<DialogueTrigger>());
    talk.actor = player_;
    for (; player_; co_await Seconds(DealerStep)) talk.SpeakUp();  // until he has time, and then for as long as he likes
    if (const SceneObject* area = GetStage().Find("LoiterArea")) Agent().SetDestination(area->Position());
}

// It takes more than a bullet to keep him from a deal.
Routine Dealer::Return() {
    constexpr float FrightSeconds = 8, CalmSpeed = 2;  // m/s
    co_await Flee();
    co_await Seconds(FrightSeconds);
    Agent().speed = CalmSpeed;
    Do(Approach());
}

}  // namespace game
