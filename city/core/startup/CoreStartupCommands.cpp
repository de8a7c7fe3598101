#include "city/core/DefaultWorldUtils.h"
#include "city/core/SceneBootstrap.h"
#include "city/core/StartupCommands.h"
#include "city/core/culling/CullSystems.h"
#include "engine/baking/Sections.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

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
Routine SceneSectionLoadedCommand(Component& host) {
    const Entity section = SectionUnderCullPoint(DefaultWorldUtils::EntityManager());
    const auto isLoading = [section] {
        const EntityManager& entities = DefaultWorldUtils::EntityManager();
        return entities.Exists(section) && !entities.IsOn<SectionLoaded>(section);
    };
    co_await WaitWhile(host, isLoading, "the scene section under the cull point");
}
STARTUP_COMMAND(SceneSectionLoadedCommand, SceneSectionLoaded);

bool LacksCullPoint() { return Query<On<CullPointTag>>(DefaultWorldUtils::EntityManager()).IsEmpty(); }

bool HasFewCulledIn() {
    constexpr int AwaitCullCount = 5;
    using Near = Query<Present<CullStateComponent>, Any<InViewOfCameraTag, InPermittedRangeTag>, NotOn<CulledEventTag>>;
    return Near(DefaultWorldUtils::EntityManager()).Count() < AwaitCullCount;
}

// Starts culling, and gives it time to find the entities near the cull point.
Routine InitialNodeInitCommand(Component& host) {
    constexpr double CullPointAwaitTime = 1;
    CullInitializerSystem::Launch(DefaultWorldUtils::DefaultWorld());
    co_await WaitAtMost(host, CullPointAwaitTime, LacksCullPoint);
    if (LacksCullPoint()) {
        Log::Information(
            "Cull point entity not found. Make sure that you have created cull point entity by adding a new scene object to "
            "the scene with the CullPointRuntimeAuthoring component.");
    }
    co_await WaitAtMost(host, MaxAwaitTime, HasFewCulledIn);
}
STARTUP_COMMAND(InitialNodeInitCommand, InitialNodeInit);

}  // namespace

}  // namespace city
