/*
 * Wraps a Mover for game code: the component keeps the settings and area costs, the mover keeps
 * path and velocity. A mover exists from OnEnable to OnDisable, and without one the queries answer
 * with defaults such as an invalid status or a zero distance. Calls that work on the path go
 * through Synced first, while destination and velocity are read straight from the mover. The costs
 * outlast a mover and are handed to the next one.
 */
#include "engine/navigation/NavMeshAgent.h"

#include "engine/navigation/agents/Mover.h"
#include "engine/scene/Describe.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/SceneObject.h"

namespace engine {

using navigation::Mover;

// A number from NavAreaCount on gets an empty name, which keeps the index within the array.
static const NumberNames AreaNames{"area", "areas", [](int number) {
                                       const auto names = detail::ChoicesOfEnum<NavArea>();
                                       return number < static_cast<int>(NavAreaCount) ? names[number] : std::string_view();
                                   }};

COMPONENT(NavMeshAgent) {
    using T = NavMeshAgent;
    field("agentType", &T::agentType).Help("It walks on the meshes of this type");
    field("radius", &T::radius).Range(0.05, 10).Unit("m").Help("Towards other agents");
    field("height", &T::height).Range(0.1, 10).Unit("m");
    field("baseOffset", &T::baseOffset).Range(-10, 10).Unit("m").Help("Of the object above the ground");
    field("speed", &T::speed).Range(0, 100).Unit("m/s");
    field("acceleration", &T::acceleration).Range(0.1, 1000).Unit("m/s²");
    field("angularSpeed", &T::angularSpeed).Range(0, 10000).Unit("degrees/s");
    field("stoppingDistance", &T::stoppingDistance).Range(0, 100).Unit("m");
    field("avoidancePriority", &T::avoidancePriority).Range(0, 99).Help("It gives way to its own number and lower ones");
    field("areaMask", Named<AreaNames>(&T::areaMask)).Help("Where it may go");
    field("updatePosition", &T::updatePosition).Help("Off: it only plans, and something else moves the object");
    field("updateRotation", &T::updateRotation).ShowIf("updatePosition");
    field.Order(-10);  // it is on before the hooks of its neighbours give it a destination
}

NavMeshAgent::NavMeshAgent() = default;
NavMeshAgent::~NavMeshAgent() = default;

// Warp calls this too while a mover exists. The new one is made before the assignment destroys the
// old one.
void NavMeshAgent::OnEnable() { mover_ = std::make_unique<Mover>(*this, costs_); }
void NavMeshAgent::OnDisable() { mover_.reset(); }

// Null while disabled, so callers test the result before they touch mover_.
Mover* NavMeshAgent::Synced() const {
    if (mover_) mover_->Sync();
    return mover_.get();
}

bool NavMeshAgent::SetDestination(const Vec3& destination) {
    if (Synced()) mover_->SetDestination(destination);
    return HasPath();
}

std::optional<Vec3> NavMeshAgent::Destination() const { return mover_ ? mover_->Destination() : std::nullopt; }

void NavMeshAgent::ResetPath() {
    if (Synced()) mover_->SetDestination({});
}

void NavMeshAgent::SetAreaCost(NavArea area, float cost) {
    // The cost is stored even while disabled, for OnEnable to pass on. An unchanged cost ends here
    // without a sync.
    if (std::exchange(costs_.at(static_cast<size_t>(area)), cost) != cost && Synced()) mover_->SetCosts(costs_);
}

NavPathStatus NavMeshAgent::PathStatus() const { return Synced() ? mover_->Status() : NavPathStatus::Invalid; }

float NavMeshAgent::RemainingDistance() const {
    if (!Synced()) return 0;
    float length = 0;
    Vec3 from = mover_->Position();
    // From (0, 0, 0) with corners (3, 0, 0) and (3, 0, 4) this adds 3 + 4 = 7. No corners give 0.
    for (const Vec3& corner : mover_->Corners()) length += Distance(std::exchange(from, corner), corner);
    return length;
}

Vec3 NavMeshAgent::SteeringTarget() const {
    if (!Synced()) return Owner().Position();
    const std::vector<Vec3> corners = mover_->Corners();
    return corners.empty() ? mover_->Position() : corners.front();
}

bool NavMeshAgent::IsOnNavMesh() const { return Synced() && mover_->Mesh(); }

bool NavMeshAgent::Warp(const Vec3& position) {
    // The object moves first, since the mover that OnEnable makes starts from it. The old mover
    // goes, and its path with it.
    Owner().SetPosition(position);
    if (mover_) OnEnable();
    return IsOnNavMesh();
}

Vec3 NavMeshAgent::Velocity() const { return mover_ ? mover_->Velocity : Zero; }

void NavMeshAgent::SetVelocity(const Vec3& velocity) {
    // The squared length catches NaN and infinity in one test, and also refuses a component like
    // 1e20, whose square overflows a float.
    if (mover_ && std::isfinite(LengthSquared(velocity))) mover_->Velocity = Flat(velocity);
}

}  // namespace engine
