#pragma once

#include "city/core/GeneralSettings.h"
#include "city/pedestrians/Configs.h"
#include "engine/entities/System.h"
#include "engine/scene/Component.h"

// Every pedestrian is a copy of one template. Baking gives that what all pedestrians have; the start-up then fits it to the
// settings in force, so that nobody carries what no system serves.
namespace city {

class PedestrianAuthoring : public Component {};

namespace PedestrianEntityBakingUtils {

void AddPedestrianComponents(EntityManager& entities, Entity pedestrian);
// By the settings records, which exist by now.
void Bake(EntityManager& entities, Entity pedestrian);

}  // namespace PedestrianEntityBakingUtils

struct CustomBakingTag : BuildTime {};

// Lets a game add components of its own to the template: SYSTEM(MyBakingSystem).In<BakingGroup>().WithWorld();
struct PedestrianEntityCustomBakingSystemBase : System {
protected:
    virtual void OnUpdateBegin() {}
    virtual void Bake(CommandBuffer& commands, Entity pedestrian) = 0;

private:
    void OnUpdate() final;
    Query<On<CustomBakingTag>, IncludeTemplates> templates_{Required};
};

}  // namespace city
