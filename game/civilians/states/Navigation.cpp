#include "game/civilians/states/Navigation.h"

#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/scene/SceneObject.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/PedestrianSystem.h"
#include "game/civilians/StateHandler.h"
#include "game/generator/TrafficLightSystem.h"
#include "game/generator/WaypointLogger.h"

namespace game {

namespace {

Vec3 PlaceOf(const Ref<WaypointLogger>& point) { return point->Owner().Position(); }

// From kerb to kerb it takes green. A step that is exactly diagonal leads over no crossing.
bool HasGreen(const StateHandler& civilian) {
    const Ref<WaypointLogger>&from = civilian.previousPathPoint, &to = civilian.currentPathPoint;
    if (!from || !from->IsRoadCrossPoint || !to->IsRoadCrossPoint || !to->NearestTrafficLight) return true;
    const Vec3 way = PlaceOf(to) - PlaceOf(from);
    return std::abs(way.x) == std::abs(way.z) || to->NearestTrafficLight->MayCross(way);
}

bool IsOnRoad(const StateHandler& civilian) {
    constexpr float Pavement = 1.5f;  // metres past the kerb point
    const Vec3 from = PlaceOf(civilian.previousPathPoint), way = PlaceOf(civilian.currentPathPoint) - from;
    return Dot(civilian.Owner().Position() - from, Normalized(way)) > Pavement;
}

// The path's length is only worth knowing for who is near, or can't get nearer.
bool HasArrived(const NavMeshAgent& agent, float tolerance) {
    constexpr float Crawl = 0.1f;  // m/s
    const std::optional<Vec3> aim = agent.Destination();
    if (!aim) return true;
    const bool isFar = Distance(*aim, agent.Owner().Position()) > tolerance;
    return !(isFar && Length(agent.Velocity()) > Crawl) && agent.RemainingDistance() <= tolerance;
}

}  // namespace

BaseState& InitialPathfinderState::Tick(StateHandler& civilian, float) {
    if (!civilian.Self().IsLeader()) return civilian.States.Following;
    const auto* system = civilian.Owner().GetInParents<PedestrianSystem>();
    if (!system) return *this;
    float nearest = INFINITY;
    for (const Ref<WaypointLogger>& point : system->pathPoints) {
        const float distance = point ? Length(Flat(PlaceOf(point) - civilian.Owner().Position())) : INFINITY;
        if (distance >= nearest) continue;
        nearest = distance;
        civilian.currentPathPoint = civilian.previousPathPoint = point;
    }
    return nearest < INFINITY ? static_cast<BaseState&>(civilian.States.Walking) : *this;
}

BaseState& PathfinderState::Tick(StateHandler& civilian, float) {
    WaypointLogger* choice = ChooseRandomPath(civilian);
    if (!choice) return *this;
    lastChosenPathPoint_ = civilian.previousPathPoint;
    civilian.currentPathPoint = choice;
    return civilian.States.Walking;
}

WaypointLogger* PathfinderState::ChooseRandomPath(const StateHandler& civilian) const {
    if (!civilian.previousPathPoint || civilian.previousPathPoint->waypoints.empty()) return nullptr;
    const std::vector<Ref<WaypointLogger>>& links = civilian.previousPathPoint->waypoints;
    const auto index = static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(links.size())));
    return (links[index] == lastChosenPathPoint_ ? links[(index + 1) % links.size()] : links[index]).Get();
}

BaseState& WalkingState::Tick(StateHandler& civilian, float) {
    constexpr float DestinationTolerance = 2;
    if (!civilian.currentPathPoint) {
        startedWalking = false;
        return civilian.States.InitialPathfinder;
    }
    if (!HasGreen(civilian) && !IsOnRoad(civilian)) return civilian.States.Waiting;
    const Vec3 aim = PlaceOf(civilian.currentPathPoint);
    civilian.WalkTo(aim);
    if (!std::exchange(startedWalking, true)) civilian.Play(WalkingStyleOf(civilian.Self()));
    if (Distance(aim, civilian.Owner().Position()) > DestinationTolerance) return *this;
    civilian.previousPathPoint = civilian.currentPathPoint;
    startedWalking = false;
    return civilian.States.Pathfinder;
}

BaseState& WaitingState::Tick(StateHandler& civilian, float) {
    const bool hasPoint = static_cast<bool>(civilian.currentPathPoint);
    if (hasPoint && !HasGreen(civilian)) {
        if (!std::exchange(isWaiting_, true)) civilian.Stop(), civilian.PlayIdle();
        return *this;
    }
    isWaiting_ = civilian.States.Walking.startedWalking = false;
    return hasPoint ? static_cast<BaseState&>(civilian.States.Walking) : civilian.States.InitialPathfinder;
}

// A spot a little behind the leader, nearer to the middle of the group, and away from those that are too close.
BaseState& FollowingState::Tick(StateHandler& civilian, float) {
    constexpr float FollowDistance = 2, AlignmentWeight = 1, SeparationDistance = 2, CohesionWeight = 1.5f,
                    SeparationWeight = 2;
    constexpr float DestinationTolerance = 1, MaxDistanceFromLeader = 10, SpeedModifier = 1.5f, MostOfLeadersSpeed = 3;
    constexpr float MostCohesion = 2;
    constexpr float NewPlan = 0.5f;  // metres that the spot has moved
    const Pedestrian* leader = civilian.Leader();
    const StateHandler* leading = leader ? leader->Owner().Get<StateHandler>() : nullptr;
    if (!leading) return civilian.States.InitialPathfinder;

    const Vec3 own = civilian.Owner().Position(), ahead = leader->Owner().Position();
    const Vec3 heading = Normalized(leading->Agent().Velocity());
    Vec3 middle = Zero, away = Zero;
    float others = 0;
    for (const Ref<Pedestrian>& member : leader->Group()->allMembers) {
        if (!member || member == &civilian.Self()) continue;
        const Vec3 way = own - member->Owner().Position();
        const float distanceSQ = LengthSquared(way);
        middle += member->Owner().Position();
        ++others;
        if (distanceSQ > 0 && distanceSQ < SeparationDistance * SeparationDistance) away += way / distanceSQ;
    }
    // Without a limit, who is far behind would aim far beyond the leader.
    Vec3 cohesion = others > 0 ? (middle / others - own) * CohesionWeight : Zero;
    cohesion *= MostCohesion / std::max(Length(cohesion), MostCohesion);
    const Vec3 spot = ahead + heading * (AlignmentWeight - FollowDistance) + cohesion + away * SeparationWeight;

    NavMeshAgent& agent = civilian.Agent();
    const std::optional<Vec3> before = agent.Destination();
    civilian.WalkTo(before && Distance(*before, spot) < NewPlan ? *before : spot);

    const float pace = leading->Agent().speed;
    const bool isLost = Distance(own, ahead) > MaxDistanceFromLeader;
    agent.speed = isLost ? std::min(agent.speed * SpeedModifier, pace * MostOfLeadersSpeed) : pace;
    civilian.Play(isLost ? "Running" : WalkingStyleOf(civilian.Self()));
    if (!HasArrived(agent, DestinationTolerance)) return *this;
    civilian.Stop();
    return civilian.States.FollowerWaiting;
}

BaseState& FollowerWaitingState::Tick(StateHandler& civilian, float) {
    constexpr float BaseTolerance = 2, PerMember = 0.15f;
    const Pedestrian* leader = civilian.Leader();
    if (!leader) return civilian.States.Following;
    const float tolerance = BaseTolerance + PerMember * static_cast<float>(leader->Group()->allMembers.size());
    if (Distance(leader->Owner().Position(), civilian.Owner().Position()) > tolerance) return civilian.States.Following;
    civilian.PlayIdle();
    return *this;
}

}  // namespace game
