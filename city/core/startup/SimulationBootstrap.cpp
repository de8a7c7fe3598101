#include "city/core/SimulationBootstrap.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/Groups.h"
#include "city/core/culling/CullSystems.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "engine/baking/Sections.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct TrafficNodeResolverSystem;
struct TrafficRoadStreamingSystem;
struct TrafficRoadUnloadSystem;

COMPONENT(SimulationBootstrap) { field.Base<CityBootstrapBase>(); }

namespace {

class StartupCommand : public IBootstrapCommand {
public:
    explicit StartupCommand(Component& host) : host_(host) {}

protected:
    double Now() const { return host_.GetStage().Time.Now().Elapsed; }
    Component& host_;
};

// The entity of the requested section that the cull point lies in, whatever its height; none when there is not just one
// cull point.
Entity SectionUnderCullPoint(EntityManager& entities) {
    Query<On<CullPointTag>, const LocalToWorld> cullPoints(entities);
    if (cullPoints.Count() != 1) return {};
    const Vec3 point = entities.Get<LocalToWorld>(cullPoints.Single()).Position;
    Query<const SceneSectionData, On<SectionRequest>> sections(entities);
    for (const Entity section : sections.Snapshot()) {
        const Bounds& box = entities.Get<SceneSectionData>(section).Box;
        if (box.IsDefined() && box.Contains({point.x, box.Min.y, point.z})) return section;
    }
    return {};
}

// Waits until the ground under the cull point is there.
class SceneSectionLoadedCommand : public StartupCommand {
public:
    using StartupCommand::StartupCommand;
    std::string_view Name() const override { return "SceneSectionLoadedCommand"; }
    Routine Execute() override {
        const Entity section = SectionUnderCullPoint(DefaultWorldUtils::EntityManager());
        const auto isLoading = [section] {
            const EntityManager& entities = DefaultWorldUtils::EntityManager();
            return entities.Exists(section) && !entities.IsOn<SectionLoaded>(section);
        };
        co_await WaitWhile(host_, isLoading, "the scene section under the cull point");
    }
};

// Starts culling, and gives it time to find who lives near the cull point.
class InitialNodeInitCommand : public StartupCommand {
public:
    static constexpr int AwaitCullCount = 5;
    static constexpr double CullPointAwaitTime = 1, MaxAwaitTime = 2;

    using StartupCommand::StartupCommand;
    std::string_view Name() const override { return "InitialNodeInitCommand"; }
    Routine Execute() override {
        EntityManager& entities = DefaultWorldUtils::EntityManager();
        CullInitializerSystem::Launch(DefaultWorldUtils::DefaultWorld());

        const double cullPointDeadline = Now() + CullPointAwaitTime;
        while (!entities.HasSingle<CullPointTag>() && Now() < cullPointDeadline) co_await NextFrame();
        if (!entities.HasSingle<CullPointTag>())
            Log::Information(
                "Cull point entity not found. Make sure that you have created cull point entity by adding a new scene object to "
                "the scene with the CullPointRuntimeAuthoring component.");

        const Query<Present<CullStateComponent>, Any<InViewOfCameraTag, InPermittedRangeTag>, NotOn<CulledEventTag>> near(
            entities);
        const double deadline = Now() + MaxAwaitTime;
        while (near.Count() < AwaitCullCount && Now() < deadline) co_await NextFrame();
    }
};

// Joins the roads that are loaded, and starts to stream them.
class InitialGraphResolveCommand : public StartupCommand {
public:
    using StartupCommand::StartupCommand;
    std::string_view Name() const override { return "InitialGraphResolveCommand"; }
    Routine Execute() override {
        if (!DefaultWorldUtils::EntityManager().HasSingle<RoadSceneData>()) co_return;
        DefaultWorldUtils::SwitchActiveUnmanagedSystem<TrafficNodeResolverSystem>(true);
        const auto isResolving = [] { return DefaultWorldUtils::EntityManager().HasSingle<SegmentInitTag>(); };
        co_await WaitWhile(host_, isResolving, "the scene's path graph (PathGraphEntityAuthoring)");

        RoadStreamingConfigReference streaming;
        if (DefaultWorldUtils::TryToGetConfig(streaming) && streaming.Config->StreamingIsEnabled) {
            DefaultWorldUtils::CreateAndAddSystemUnmanaged<TrafficRoadStreamingSystem, LateInitGroup>();
            DefaultWorldUtils::CreateAndAddSystemUnmanaged<TrafficRoadUnloadSystem, InitGroup>();
        } else {
            DefaultWorldUtils::SwitchActiveUnmanagedSystem<TrafficNodeResolverSystem>(false);
        }
    }
};

}  // namespace

void SimulationBootstrap::InitCommands() {
    commands.clear();
    RegisterPlayerSpawn();
    commands.push_back(std::make_unique<SceneSectionLoadedCommand>(*this));
    commands.push_back(std::make_unique<InitialNodeInitCommand>(*this));
    commands.push_back(std::make_unique<InitialGraphResolveCommand>(*this));
    LogStep("InitCommands");
}

}  // namespace city
