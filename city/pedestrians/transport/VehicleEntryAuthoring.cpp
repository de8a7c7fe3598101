#include "city/pedestrians/VehicleEntryAuthoring.h"

#include "city/pedestrians/Components.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(VehicleEntryAuthoring) { field("EntryType", &VehicleEntryAuthoring::EntryType); }
BAKER(VehicleEntryAuthoring) { baker.Add(baker.Self(), NodeSettingsComponent{.NodeType = authoring.EntryType}); }

struct VehicleEntryBakingSystem : System {
    Query<On<VehicleLinkComponent>, Absent<NodeSettingsComponent>, IncludeTemplates> plainPoints_{Required};

    void OnUpdate() override {
        for (const Entity point : plainPoints_.Snapshot())
            Entities().Add(point, NodeSettingsComponent{.NodeType = PedestrianNodeType::TrafficPublicEntry});
    }
};
SYSTEM(VehicleEntryBakingSystem).In<BakingGroup>().WithWorld();

}  // namespace city
