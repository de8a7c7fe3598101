#include "game/dealing/people/StreetWalker.h"

#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/NetworkInfo.h"
#include "game/fright/Alarm.h"
#include "game/match/MathUtility.h"

namespace game {

COMPONENT(StreetWalker) {}

static void DrawWalkers(LayerCanvas& canvas, World& /*world*/, const Camera& /*camera*/) {
    constexpr Color Own = Rgb(0xFFE14A), Copy = Rgb(0x9AA4AD);
    for (const auto* walker : Stage::Current().FindAll<StreetWalker>()) {
        const Vec3 place = walker->Owner().Position();
        const NavMeshAgent* agent = walker->Owner().Get<NavMeshAgent>();
        if (!walker->ThinksHere()) canvas.Shapes.Text(place + Up * 2.1f, "copy", Copy);
        else canvas.Shapes.Text(place + Up * 2.1f, walker->IsDead() ? "dead" : walker->Doing(), Own);
        if (agent && agent->Destination()) canvas.Shapes.Line(place + Up * 0.1f, *agent->Destination() + Up * 0.1f, Own);
    }
}
DEBUG_LAYER("street", "Dealers, buyers and pedestrians of a room: what each one does, and where it goes", DrawWalkers);

void StreetWalker::OnCreate() {
    agent_ = Owner().Get<NavMeshAgent>();
    calmSpeed_ = agent_->speed;
    animator_ = Owner().Get<Animator>();
    health_ = Owner().Get<MPHealth>();
    body_.Settings = {.GroundLayers = 0};  // he was on the ground where he was sent
    body_.StartAt(Owner());
}

void StreetWalker::OnEnable() {
    EventBus::ListenOn(Owner(), *this, "OnHealthDamage", [this](float, Vec3, Vec3, SceneObject* attacker, Collider*) {
        if (!ThinksHere() || isDead_) return;
        Agent().avoidancePriority = fleeingPriority;
        TakeFright(attacker ? attacker->Position() : Owner().Position(), Alarm::OfShot);
        ReactToShot();
    });
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { Die(); });
    Alarm::OnRaised->Add(this, [this](const Alarm& alarm) {
        if (!ThinksHere() || isDead_ || FleesOnlyWhenHit() || !alarm.Reaches(Owner())) return;
        if (TakeFright(alarm.Danger, alarm.Reach)) ReactToShot();
    });
}

void StreetWalker::OnDisable() {
    EventBus::StopListeningOn(Owner(), *this, "OnHealthDamage");
    EventBus::StopListeningOn(Owner(), *this, "OnDeath");
    Alarm::OnRaised->RemoveOwner(this);
}

void StreetWalker::FollowOwner() {
    const bool isOwn = NetworkInfo::IsLocalPlayer(Owner());
    if (thinks_ == isOwn) return;
    if (thinks_) body_.StartAt(Owner());
    thinks_ = isOwn;
    routine_.Stop();
    flight_.Forget();
    agent_->SetEnabled(isOwn && !isDead_);
    if (isOwn && !isDead_) Begin();
}

void StreetWalker::OnStep() {
    FollowOwner();
    if (!ThinksHere()) body_.LookAhead(Owner());
    animator_->SetFloat("AnimatorSpeed", Length(ThinksHere() ? agent_->Velocity() : body_.Received().Velocity));
}

void StreetWalker::OnFrame() {
    if (!ThinksHere() && !isDead_) body_.Follow(Owner(), GetStage().Time.Now().Delta);
}

void StreetWalker::Do(Routine routine) {
    routine_.Stop();
    routine_ = StartRoutine(std::move(routine));
}

bool StreetWalker::HasArrived() const { return agent_->RemainingDistance() <= agent_->stoppingDistance; }

void StreetWalker::Lean(bool isLeaning) {
    isLeaning_ = isLeaning;
    animator_->SetBool("Leaning", isLeaning);
}

// Flight and death

// True when it is news. A burst from one place is one danger, until he is away from it.
bool StreetWalker::TakeFright(const Vec3& danger, float reach) {
    const bool isNews = flight_.Notice(danger, reach);
    if (isNews) knowsWayOut_ = false;
    return isNews;
}

Routine StreetWalker::Flee() {
    constexpr float FleeingSpeed = 5;  // m/s, which he keeps
    Lean(false);
    agent_->SetEnabled(true);
    agent_->IsStopped = false;
    agent_->speed = FleeingSpeed;
    do {
        if (!std::exchange(knowsWayOut_, true)) agent_->SetDestination(flight_.FindWayOut(Owner()));
        co_await Seconds(0.5f);
    } while (!knowsWayOut_ || !HasArrived());
    flight_.Forget();
}

void StreetWalker::CalmDown() { agent_->speed = calmSpeed_; }

// On every peer, by the word of the master client. Somebody who comes later learns it from his owner.
void StreetWalker::Die() {
    constexpr float BucklingSeconds = 0.2f;
    if (std::exchange(isDead_, true)) return;
    routine_.Stop();
    agent_->SetEnabled(false);
    animator_->SetBool("Death", true);
    if (Collider* collider = Owner().Get<Collider>()) collider->SetEnabled(false);
    CallLater(*this, BucklingSeconds, [this] {
        if (Person* person = Owner().Get<Person>(); person && person->HasBody()) person->SetLimp(true);
    });
    if (ThinksHere()) OnKilled();
}

// What the copies show

void StreetWalker::WriteState(NetWriter& out) {
    constexpr float Least = 0.01f;  // m/s; who stands still sends nothing
    out.Write(Owner().Position(), Owner().EulerAngles().y, MathUtility::SnapToZero(agent_->Velocity(), Least), isLeaning_,
              isDead_);
}

void StreetWalker::ReadState(NetReader& in, const RoomMessage& /*message*/) {
    BodyState state;
    bool isLeaning = false, isDead = false;
    in.ReadInto(state.Position, state.EulerAngles.y, state.Velocity, isLeaning, isDead);
    body_.Receive(state, /*platform=*/nullptr);
    Lean(isLeaning);
    if (!isDead || isDead_ || !health_ || !state.IsPossible()) return;
    Owner().SetPosition(state.Position);  // it wasn't here when it happened
    health_->Die(state.Position, Zero, /*attacker=*/nullptr);
}

std::optional<Vec3> RandomPlaceNear(const Vec3& center, float radius, uint32_t areas) {
    RandomGenerator& random = SharedRandom();
    Vec3 offset;  // within the unit ball
    do offset = {random.NextFloat(-1, 1), random.NextFloat(-1, 1), random.NextFloat(-1, 1)};
    while (Length(offset) > 1);
    return Navigation::NearestPoint(center + offset * radius, radius, {.Areas = areas});
}

}  // namespace game
