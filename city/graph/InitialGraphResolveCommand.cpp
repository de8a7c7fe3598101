#include "city/core/DefaultWorldUtils.h"
#include "city/core/SceneBootstrap.h"
#include "city/core/StartupCommands.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"

namespace city {

struct TrafficNodeResolverSystem;
struct TrafficRoadStreamingSystem;
struct TrafficRoadUnloadSystem;

namespace {

bool IsResolving() { return !Query<On<SegmentInitTag>>(DefaultWorldUtils::EntityManager()).IsEmpty(); }

// Joins the roads that are loaded, and starts to stream them.
Routine InitialGraphResolveCommand(Component& host) {
    if (!DefaultWorldUtils::EntityManager().HasSingle<RoadSceneData>()) co_return;
    DefaultWorldUtils::SwitchActiveUnmanagedSystem<TrafficNodeResolverSystem>(true);
    co_await WaitWhile(host, IsResolving, "the scene's path graph (PathGraphEntityAuthoring)");

    World& world = DefaultWorldUtils::DefaultWorld();
    RoadStreamingConfigReference streaming;
    const bool streams = DefaultWorldUtils::TryToGetConfig(streaming) && streaming.Config->StreamingIsEnabled;
    if (streams) {
        world.CreateSystem<TrafficRoadStreamingSystem>();
        world.CreateSystem<TrafficRoadUnloadSystem>();
    }
    world.SwitchSystem<TrafficNodeResolverSystem>(streams);
}
STARTUP_COMMAND(InitialGraphResolveCommand, InitialGraphResolve);

}  // namespace

}  // namespace city
