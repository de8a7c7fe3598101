#include "city/core/DefaultWorldUtils.h"
#include "city/core/Groups.h"
#include "city/core/StartupCommands.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "engine/baking/Sections.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <glm/common.hpp>

namespace city {

// Loads the sections near the cull point that are no roads, and lets go of those far from it. Between the two distances a
// section stays as it is.
struct StreamingSceneSystem : System {
    Query<const SceneSectionData, Touch<SectionRequest>, Absent<RoadSectionData>> sections_{Required};
    Query<On<CullPointTag>, const LocalToWorld> cullPoint_{Required};
    Singleton<StreamingLevelConfig> config_;

    void OnCreate() override { Enabled = false; }
    void OnUpdate() override {
        const StreamingLevelConfig config = *config_;
        if (!config.StreamingIsEnabled) return;
        const Vec3 center = Entities().Get<LocalToWorld>(cullPoint_.Snapshot().front()).Position;
        sections_.Each([&](const SceneSectionData& section, Touch<SectionRequest> request) {
            if (section.Section == 0 || !section.Box.IsDefined()) return;
            const float distance = DistanceSquared(center, glm::clamp(center, section.Box.Min, section.Box.Max));
            if (distance > config.DistanceForStreamingOutSQ) request.Switch(false);
            else if (distance < config.DistanceForStreamingInSQ) request.Switch(true);
        });
    }
};
SYSTEM(StreamingSceneSystem).In<InitGroup>().WithWorld();

// By its name it runs before SceneSectionLoadedCommand, which waits for the ground under the cull point.
static void LevelStreamingCommand(Component&) {
    const auto* config = DefaultWorldUtils::EntityManager().TrySingle<StreamingLevelConfig>();
    if (config && config->StreamingIsEnabled) DefaultWorldUtils::SwitchActiveUnmanagedSystem<StreamingSceneSystem>(true);
}
STARTUP_COMMAND(LevelStreamingCommand, SceneSectionLoaded);

}  // namespace city
