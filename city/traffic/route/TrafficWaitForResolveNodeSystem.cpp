#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/graph/RouteComponents.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/traffic/route/TrafficNodeChoice.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "engine/entities/System.h"

namespace city {

// Cars that had nowhere to go drive on as soon as the road ahead of them is there.
struct TrafficWaitForResolveNodeSystem : System {
    Query<TrafficDestinationComponent, TrafficStateComponent, const TrafficPathComponent, const TrafficTypeComponent,
          Touch<TrafficIdleTag>, On<HasDriverTag, TrafficNoTargetTag, TrafficIdleTag>, Absent<TrafficCustomTargetControlTag>>
        cars_{Required};
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<PathGraph> graph_;

    void OnUpdate() override {
        const EntityManager& entities = Entities();
        const PathGraph& graph = *graph_;
        const RuntimePathDataRef& paths = *pathNodes_;
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        cars_.Each([&](Entity car, TrafficDestinationComponent& destination, TrafficStateComponent& state,
                       const TrafficPathComponent& path, const TrafficTypeComponent& type, Touch<TrafficIdleTag> idle) {
            const Entity node = paths.TryToGetConnectedNode(path.CurrentGlobalPathIndex);
            if (!entities.Has<PathConnectionElement>(node)) return;
            if (node == destination.CurrentNode) {
                // The car stands at the node already, and needs somewhere to go from there.
                if (entities.Has<TrafficFixedRouteComponent>(car)) {
                    TrafficPathEntry::PlanByRoute(Entities(), car);
                    if (!destination.NextDestinationNode) return;
                } else if (!ChooseNextNode(entities, graph, node, {.Group = type.TrafficGroup, .MayPark = true})) {
                    return;
                }
                commands.Switch<TrafficNextTrafficNodeRequestTag>(car, true);
            }
            destination.DestinationNode = node;
            TrafficStateExtension::RemoveIdleState<TrafficNoTargetTag>(commands, car, state, idle, TrafficIdleState::NoTarget);
        });
    }
};
SYSTEM(TrafficWaitForResolveNodeSystem).In<TrafficProcessNodeGroup>().Last().WithWorld();

}  // namespace city
