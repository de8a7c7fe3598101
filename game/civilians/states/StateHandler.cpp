#include "game/civilians/StateHandler.h"

#include "engine/audio/AudioPlayer.h"
#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/civilians/AIAnimationHandler.h"
#include "game/civilians/AIScanner.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/PedestrianDialogueManager.h"
#include "game/civilians/PedestrianSystem.h"
#include "game/generator/WaypointLogger.h"

namespace game {

COMPONENT(StateHandler) {
    field("scream", &StateHandler::scream).Help("Of women who take fright");
    field("lowScream", &StateHandler::lowScream).Help("Of men");
}

void StateHandler::OnCreate() {
    self_ = Owner().Get<Pedestrian>();
    agent_ = Owner().Get<NavMeshAgent>();
    animation_ = Owner().Get<AIAnimationHandler>();
}

void StateHandler::HandleMovementStateMachine() {
    if (!Enabled()) return;
    if (currentTarget && !currentTarget->IsAlive()) currentTarget = {};
    const bool isAggressive = HasValidTarget() && self_->Temperament() == Temperament::Aggressive;
    // The chase may have led it anywhere.
    if (std::exchange(wasAggressive_, isAggressive) && !isAggressive) currentState = &States.InitialPathfinder;
    BaseState*& slot = isAggressive ? currentAggressiveState : currentState;
    const float seconds = GetStage().Time.FixedStep;
    BaseState& next = slot->Tick(*this, seconds);
    slot = &next;
    PushThrough(seconds);
}

bool StateHandler::HasValidTarget() const { return currentTarget && currentTarget->IsAlive(); }

Pedestrian* StateHandler::Leader() const {
    const PedestrianGroup* group = self_->Group();
    return group && group->leader != self_ ? group->leader.Get() : nullptr;
}

void StateHandler::WalkTo(const Vec3& place) {
    agent_->SetDestination(place);
    agent_->IsStopped = false;
}

void StateHandler::Stop() { agent_->IsStopped = true; }

// People walk round each other. Who has got nowhere for a while, since others stand about, pushes through.
void StateHandler::PushThrough(float seconds) {
    constexpr float Crawl = 0.3f, Patience = 3, Push = 4;  // m/s, s, s
    constexpr int Polite = 50, Pushing = 40;
    const bool isBlocked = !agent_->IsStopped && Length(agent_->Velocity()) < Crawl;
    secondsBlocked_ = isBlocked ? secondsBlocked_ + seconds : 0;
    if (secondsBlocked_ > Patience) secondsBlocked_ = 0, secondsToPush_ = Push;
    secondsToPush_ = std::max(secondsToPush_ - seconds, 0.0f);
    agent_->avoidancePriority = secondsToPush_ > 0 ? Pushing : Polite;
}

void StateHandler::Play(const char* animation) {
    if (animation_) animation_->PlaySpecificAnimation(animation);
}
void StateHandler::PlayIdle() {
    if (animation_) animation_->SetWaitingAnimation(self_->myGender);
}

void StateHandler::PlayArms(const char* animation) {
    if (animation_) animation_->PlayArms(animation);
}

void StateHandler::Face(const Vec3& place, float seconds) {
    constexpr float TurnsPerSecond = 5, Facing = 0.99f;
    const Vec3 way = Normalized(Flat(place - Owner().Position()));
    if (way == Zero || Dot(way, Owner().Forward()) >= Facing) return;
    Owner().SetRotation(Slerp(Owner().Rotation(), LookRotation(way), seconds * TurnsPerSecond));
}

void StateHandler::Flee(const Vec3& danger, float reach) {
    if (!self_->IsAlive()) return;
    States.Fleeing.Notice(danger, reach, GetStage().Time.Now().Elapsed);
    TakeFright();
}

void StateHandler::PutHandsUp(const Vec3& threat) {
    if (!self_->IsAlive()) return;
    States.Fleeing.PutHandsUp(threat, GetStage().Time.Now().Elapsed);
    TakeFright();
}

// It has no words for others until it has calmed down.
void StateHandler::TakeFright() {
    constexpr float ChanceToScream = 0.15f;
    if (IsAfraid()) return;
    strollingSpeed_ = agent_->speed;
    currentState = &States.Fleeing;
    currentTarget = {};
    wasAggressive_ = false;
    Switch<AIScanner>(false);
    Switch<PedestrianDialogueManager>(false);
    const bool isMan = self_->myGender == Gender::Man || self_->myGender == Gender::YoungMan;
    const Ref<AudioClip>& voice = isMan ? lowScream : scream;
    if (!voice || SharedRandom().NextFloat() >= ChanceToScream) return;
    AudioPlayer& audio = AudioPlayer::Current();
    const AudioInstance instance = audio.Create(AudioEventDescription::Of(*voice));
    audio.SetPlace(instance, Owner().Position());
    audio.Start(instance);
    audio.Release(instance);
}

void StateHandler::CalmDown() {
    agent_->speed = strollingSpeed_;
    States.Walking.startedWalking = false;
    PlayArms("Free");
    Switch<AIScanner>(true);
    Switch<PedestrianDialogueManager>(true);
    if (const PedestrianGroup* group = self_->Group(); group && group->endedAt > 0) StandStill();
}

template <typename T>
void StateHandler::Switch(bool isOn) {
    if (T* component = Owner().Get<T>()) component->SetEnabled(isOn);
}

void StateHandler::StandStill() {
    Stop();
    PlayIdle();
    currentTarget = {};
}

void StateHandler::BeginRagdoll() {
    self_->currenHealthStatus = HealthStatus::Died;
    Switch<AIScanner>(false);
    Switch<PedestrianDialogueManager>(false);
    Switch<AIAnimationHandler>(false);
    Switch<NavMeshAgent>(false);
    Switch<CapsuleCollider>(false);
    if (Person* person = Owner().Get<Person>(); person && person->HasBody()) person->SetLimp(true);
    SetEnabled(false);
    PedestrianGroup* group = self_->Group();
    PedestrianSystem* system = Owner().GetInParents<PedestrianSystem>();
    if (group && system) system->EndGroup(*group);
}

}  // namespace game
