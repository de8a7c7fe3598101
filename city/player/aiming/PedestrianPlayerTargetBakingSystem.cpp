#include "city/pedestrians/PedestrianAuthoring.h"
#include "city/player/Components.h"
#include "engine/baking/Baking.h"

namespace city {

// Where a player shoots, the crosshair can catch people.
struct PedestrianPlayerTargetBakingSystem : PedestrianEntityCustomBakingSystemBase {
    void Bake(CommandBuffer& commands, Entity pedestrian) override {
        const auto* settings = Entities().TrySingle<CommonGeneralSettingsReference>();
        if (settings && settings->Config->BulletSupport) commands.Add(pedestrian, PlayerTargetComponent{.ScaleRadius = 1});
    }
};
SYSTEM(PedestrianPlayerTargetBakingSystem).In<BakingGroup>().WithWorld();

}  // namespace city
