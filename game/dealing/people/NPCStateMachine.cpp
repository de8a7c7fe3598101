#include "game/dealing/people/NPCStateMachine.h"

#include "engine/base/Log.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Tween.h"
#include "game/dealing/corner/DrugBuyerSpawn.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/dialogue/DialogueManager.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/screens/UIController.h"

namespace game {

COMPONENT(NPCStateMachine) {
    using T = NPCStateMachine;
    field("currentNPCType", &T::currentNPCType);
    field("currentState", &T::currentState).Help("With which it begins");
}

static constexpr float StepSeconds = 0.5f;

void NPCStateMachine::OnCreate() {
    StreetWalker::OnCreate();
    talk_ = Owner().Get<DialogueTrigger>();
    fleeingPriority = 60;
}

void NPCStateMachine::OnEnable() {
    StreetWalker::OnEnable();
    if (currentNPCType == NPCType::Employee)
        UIController::callToMe->Add(this, [this](SceneObject& player) { RunToPlayer(player); });
}

void NPCStateMachine::OnDisable() {
    StreetWalker::OnDisable();
    UIController::callToMe->RemoveOwner(this);
}

void NPCStateMachine::Begin() {
    if (goal && talk_) talk_->actor = goal;
    if (!secondaryGoal) secondaryGoal = Owner().Position();
    ChangeState(!goal && currentState == NPCState::ApproachGoal ? NPCState::Idle : currentState);
}

std::string_view NPCStateMachine::Doing() const {
    return engine::detail::ChoicesOfEnum<NPCState>()[static_cast<size_t>(currentState)];
}

void NPCStateMachine::ChangeState(NPCState state) {
    if (!ThinksHere() || IsDead()) return;
    if (state == NPCState::Run && IsAtWork()) LeavePoint();
    currentState = state;
    if (talk_) talk_->SetEnabled(state != NPCState::Run);  // ends a conversation
    Log::Detail("NPC state changed to: {}", Doing());
    Agent().IsStopped = state == NPCState::Idle || state == NPCState::Conversation;
    DoNothing();
    switch (state) {
        case NPCState::Run:
            return Do(RunAway());
        case NPCState::ApproachGoal:
            return Do(Approach());
        case NPCState::ReportToPlayer:
            return Do(Report());
        case NPCState::ReturnHome:
            return Do(GoHome());
        case NPCState::Dealing:
            return TakePoint();
        case NPCState::Idle:
        case NPCState::Attack:
        case NPCState::Conversation:
            return;
    }
}

// Who leans at a wall looks along it. Beside him one would stand before his camera.
static constexpr float AtArmsLength = 1.4f;  // m
static Vec3 InFrontOf(const SceneObject& seller) { return seller.Position() + seller.Forward() * AtArmsLength; }

bool NPCStateMachine::IsNear(const Vec3& place) const {
    constexpr float Near = 2;  // m
    return Distance(Owner().Position(), place) < Near;
}

EmployeeController& NPCStateMachine::Employee() const { return *Ref(Owner().Get<EmployeeController>()); }

// To the player, or a buyer to the employee

static bool SellsSomething(const SceneObject& seller) {
    const auto* player = seller.Get<PlayerController>();
    const auto* employee = seller.Get<NPCStateMachine>();
    return player ? player->HasGoods() : !employee || employee->currentState == NPCStateMachine::NPCState::Dealing;
}

Routine NPCStateMachine::Approach() {
    while (goal) {
        auto* player = goal->Get<PlayerController>();
        const bool isInVain = currentNPCType == NPCType::Employee   ? !player || !player->sellMode
                              : currentNPCType == NPCType::Customer ? !SellsSomething(*goal)
                                                                    : false;
        if (isInVain) break;
        const bool isAtWall = player && player->sellMode;
        const Vec3 place = isAtWall ? InFrontOf(*goal) : goal->Position();
        if (isAtWall ? Distance(Owner().Position(), place) >= AtArmsLength : !IsNear(place)) {
            if (MustWait()) Agent().ResetPath();
            else Agent().SetDestination(place);
        } else {
            Agent().ResetPath();
            Meet(player);
        }
        co_await Seconds(StepSeconds);
    }
    ChangeState(NPCState::ReturnHome);
}

// While somebody else speaks to him, it stops where it hides neither of them. It doesn't get in the way of a fight either.
bool NPCStateMachine::MustWait() const {
    constexpr float Aside = 5;  // m
    const DialogueManager* talk = DialogueManager::Instance->Get();
    const PlayerController* player = goal->Get<PlayerController>();
    return Distance(Owner().Position(), goal->Position()) < Aside &&
           ((talk && talk->IsWith(*goal)) || (player && player->IsFighting()));
}

// Again and again until it is heard: only one conversation runs at a time.
void NPCStateMachine::Meet(PlayerController* player) {
    if (player && startConvo && currentNPCType == NPCType::Employee) OfferToWork(*player);
    else if (player && startConvo) talk_->SpeakUp();
    if (currentNPCType == NPCType::Supplier && !WantsToTalk()) return ChangeState(NPCState::Idle);
    if (currentNPCType != NPCType::Customer || player) return;
    if (auto* employee = goal->Get<EmployeeController>()) employee->RemoveStock(PlayerController::Weed);
    ChangeState(NPCState::ReturnHome);
}

void NPCStateMachine::OfferToWork(PlayerController& player) {
    Employee().myBossPlayer = goal;
    employeeSellPoint = player.currentSellPoint;
    talk_->SpeakUp();
}

bool NPCStateMachine::WantsToTalk() const {
    const DialogueManager* talk = DialogueManager::Instance->Get();
    return startConvo && talk && !talk->IsWith(Owner());
}

// Who leans at a wall stays as he is.
void NPCStateMachine::OnConversationStart(SceneObject& other) {
    if (currentState != NPCState::Dealing) FaceTo(Owner(), other);
}

void NPCStateMachine::OnConversationEnd(SceneObject& /*other*/) {
    startConvo = false;
    if (currentState == NPCState::Run) return;  // it was shot while they spoke
    if (currentNPCType == NPCType::Customer) ChangeState(NPCState::ReturnHome);
    if (currentNPCType == NPCType::Employee && !IsAtWork())
        ChangeState(Dialogue::GetBool("EmployeeThisStaff") ? NPCState::Dealing : NPCState::ReturnHome);
}

Routine NPCStateMachine::GoHome() {
    Agent().SetDestination(*secondaryGoal);
    while (!IsNear(*secondaryGoal) && !HasArrived()) co_await Seconds(StepSeconds);
    RoomClient::Destroy(Owner());
}

// At work

void NPCStateMachine::TakePoint() {
    if (!employeeSellPoint || !goal) return ChangeState(NPCState::ReturnHome);
    SceneObject& point = *employeeSellPoint;
    auto& buyers = *Ref(point.Get<DrugBuyerSpawn>());
    buyers.player = false;
    buyers.SetPlayer(RoomView::IdOf(goal.Get()));
    Employee().EmployerPlayer = goal;
    Agent().SetEnabled(false);  // it would take it away from the wall
    Owner().SetParent(&point);
    const SceneObject& place = *Ref(point.FindChild("SellPlayerPosition"));
    Owner().SetPositionAndRotation(place.Position(), place.Rotation());
    Lean(true);
    buyers.StartSpawning();
}

// The point is free again, and its boss hears why.
void NPCStateMachine::LeavePoint() {
    Log::Detail("{}: I have been shot", Name());
    if (employeeSellPoint) {
        auto& buyers = *Ref(employeeSellPoint->Get<DrugBuyerSpawn>());
        buyers.StopSpawning();
        buyers.SetPlayer(0);
    }
    Employee().NotifyEmployer({});
}

void NPCStateMachine::RunToPlayer(SceneObject& player) {
    if (currentState == NPCState::Dealing && Employee().myBossPlayer == player) ChangeState(NPCState::ReportToPlayer);
}

void NPCStateMachine::ComeAgain() {
    startConvo = true;
    ChangeState(NPCState::ApproachGoal);
}

// The boss speaks to it when he likes. Then it goes back.
Routine NPCStateMachine::Report() {
    constexpr float Hurry = 5;  // m/s
    Lean(false);
    Agent().SetEnabled(true);
    Agent().speed = Hurry;
    Ref(employeeSellPoint->Get<DrugBuyerSpawn>())->DestroyAllSpawnedCustomers();
    Employee().TalkTrigger->SetActive(true);
    Employee().Write("Coming over, boss");
    for (startConvo = true; startConvo && goal;) {
        if (IsNear(goal->Position())) Agent().ResetPath();
        else Agent().SetDestination(goal->Position());
        co_await Seconds(StepSeconds);
    }
    const Vec3 point = employeeSellPoint->Position();
    Agent().SetDestination(point);
    while (!IsNear(point) && !HasArrived()) co_await Seconds(StepSeconds);
    Employee().Write("Back on the corner");
    ChangeState(NPCState::Dealing);
}

// Flight and death

void NPCStateMachine::ReactToShot() {
    if (currentState != NPCState::Run) ChangeState(NPCState::Run);
}

Routine NPCStateMachine::RunAway() {
    Owner().SetParent(nullptr);
    co_await Flee();
    ChangeState(NPCState::ReturnHome);
}

void NPCStateMachine::OnKilled() {
    constexpr float BodySeconds = 30;
    if (IsAtWork()) LeavePoint();
    currentState = NPCState::Run;
    Log::Detail("{}: I died", Name());
    CallLater(*this, BodySeconds, [this] { RoomClient::Destroy(Owner()); });
}

}  // namespace game
