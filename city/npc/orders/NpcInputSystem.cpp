/*
 * Turns the target of a character into movement and a direction to shoot in. NextMove decides from
 * the target, the last path and the time whether to stand, ask for a path, wait for it or follow
 * it, and PathCalculated remembers between updates that an approach is under way. Shooting is
 * settled last and may stop the walk. Characters with a destination of their own are left out, so
 * this system and the one that obeys such orders don't fight over the input.
 */
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/pedestrians/Configs.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

enum class Move { Stand, Plan, GoOn, Follow };

// A path is planned once for each approach. A character that follows a moving target plans anew near the path's end, or when
// the target has long been elsewhere. The end may lie in a car, where nobody gets.
Move NextMove(const NpcTargetComponent& target, const NavAgentComponent& agent, const NavAgentSteeringComponent& steering,
              bool isApproaching, float now, float secondsBetweenPlans) {
    constexpr float NearEnough = 2, EndOfPath = 1, SamePlaceSQ = 0.1f;
    constexpr float ElsewhereSQ = 16, PatienceSeconds = 2;
    if (!target.HasMovementTarget) return Move::Stand;
    if (agent.LastUpdateTimestamp == now) return Move::GoOn;  // the steering is still that of the path before

    // Without a steering target the path counts as walked, whatever distance is left.
    const bool isAtEnd = !steering.HasSteeringTarget() || agent.RemainingDistance < EndOfPath;
    const float wayOffSQ = DistanceSquared(agent.PathEndPosition, target.MovementTargetPosition);
    // A new path to the same place would bring nothing. The limit of 0.1 is squared, so places up
    // to about 0.32 m apart count as the same.
    const bool leadsThere = agent.HasPath == 1 && wayOffSQ < SamePlaceSQ;
    // The limit is squared as well: a target that has moved 3 m gives 9 and keeps the old path,
    // one that has moved 5 m gives 25 and outdates it, once the path is older than two seconds.
    const bool isOutdated = wayOffSQ > ElsewhereSQ && now - agent.LastUpdateTimestamp > PatienceSeconds;
    // Within 2 m of the goal no new path is asked for.
    if ((!isApproaching || isAtEnd || isOutdated) && !leadsThere && target.MovementTargetDistance > NearEnough)
        return now - agent.LastUpdateTimestamp > secondsBetweenPlans ? Move::Plan : Move::Stand;
    return isAtEnd ? Move::Stand : Move::Follow;
}

}  // namespace

// Lets characters without a player obey their targets.
struct NpcInputSystem : System {
    Query<const LocalToWorld, const CircleColliderComponent, const NpcTargetComponent, const NavAgentSteeringComponent,
          InputComponent, NpcNavAgentComponent, NavAgentComponent, NavWaypointElement, Touch<UpdateNavTargetTag>, On<AliveTag>,
          Absent<NpcCustomDestinationComponent>, Absent<NpcShouldEnterCarTag>>
        characters_{Required};
    Setting<NavAgentConfigReference> config_;
    Singleton<CarHashMap> cars_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        characters_.Parallel([&](const LocalToWorld& at, const CircleColliderComponent& collider,
                                 const NpcTargetComponent& target, const NavAgentSteeringComponent& steering,
                                 InputComponent& input, NpcNavAgentComponent& approach, NavAgentComponent& agent,
                                 Elements<NavWaypointElement> path, Touch<UpdateNavTargetTag> request) {
            switch (NextMove(target, agent, steering, approach.PathCalculated == 1, now, config_->UpdateFrequency)) {
                case Move::Stand:
                    input.MovingInput = {};
                    approach.PathCalculated = 0;
                    break;
                // MovingInput stays as it is, so somebody who walks doesn't halt for the new path.
                case Move::Plan:
                    agent.PathEndPosition = target.MovementTargetPosition;
                    request.Switch(true);
                    approach.PathCalculated = 1;
                    break;
                case Move::GoOn:
                    break;
                case Move::Follow:
                    input.MovingInput = InputAlongPath(*cars_->Cars, *config_, at.Position, steering.SteeringTargetValue, path,
                                                       collider.Radius);
                    // The next update may then plan again at once, unless the path already ends at
                    // the target.
                    if (input.MovingInput == Vec2(0)) approach.PathCalculated = 0;  // a car stands on the end of the path
                    break;
            }
            const bool shoots = target.HasShootingTarget && target.ShootingTargetDistance < target.ShootingRange;
            input.ShootDirection = shoots ? NormalizedSafe(target.ShootingTargetPosition - at.Position) : Zero;
            // Comes after the switch because it overrules the step chosen there: who shoots stands
            // still, except on the run.
            if (shoots && !target.ShootsOnTheRun) input.MovingInput = {};
        });
    }
};
SYSTEM(NpcInputSystem).In<SimulationGroup>();

}  // namespace city
