#include "engine/navigation/NavMeshAgent.h"
#include "engine/navigation/Navigation.h"

// What docs/navigation.md shows.
namespace engine::navigation_page {

void GoShopping(NavMeshAgent& agent, const Vec3& shop) {
    constexpr NavFilter AvoidsRoads{.Costs = {1, 100, 1}};  // a metre of road counts as 100
    const NavPath path = Navigation::Plan(agent.Owner().Position(), shop, AvoidsRoads);
    if (path.Status == NavPathStatus::Complete) agent.SetDestination(shop);
    if (agent.RemainingDistance() <= agent.stoppingDistance) agent.ResetPath();
}

}  // namespace engine::navigation_page
