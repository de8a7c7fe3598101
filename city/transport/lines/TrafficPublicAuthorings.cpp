/*
 * Describes the settings of public vehicles and of their spawner to the editor, and turns a
 * vehicle's settings into components. VehicleComponents names the set of components once, for the
 * baked vehicle and for the one made at runtime. AddTo puts that set on an entity and then fills
 * in the values; the baker calls it for its own entity.
 */
#include "city/transport/TrafficPublicAuthorings.h"

#include "city/transport/Components.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

ComponentSet VehicleComponents() {
    return ComponentSet::Of<TrafficPublicTag, TrafficPublicIdleSettingsComponent, TrafficPublicExitSettingsComponent,
                            TrafficPublicExitCompleteTag, TrafficPublicProccessExitTag>();
}

// Both vehicle authorings call this, so a field added here shows up in each of them.
void DescribeVehicle(auto& field) {
    using T = TrafficPublicVehicleSettings;
    field("minMaxIdleTime", &T::minMaxIdleTime).Range(0, 600).Unit("s").Help("For how long its doors are open at a stop");
    field("idleTimeAfterStop", &T::idleTimeAfterStop).Range(0, 60).Unit("s").Help("Before they open");
    field("minMaxPedestrianExitCount", &T::minMaxPedestrianExitCount).Range(0, 1000).Help("How many get out at a stop");
    field("enterExitDelayDuration", &T::enterExitDelayDuration).Range(0, 60).Unit("s").Help("Between two passengers");
}

}  // namespace

COMPONENT(TrafficPublicEntityAuthoring) {
    field("predefinedRoad", &TrafficPublicEntityAuthoring::predefinedRoad).Help("It appears only on a line");
    DescribeVehicle(field);
}
COMPONENT(TrafficPublicRuntimeEntityAuthoring) { DescribeVehicle(field); }
COMPONENT(TrafficPublicSpawnerSettingsAuthoring) {
    field("spawnFrequency", &TrafficPublicSpawnerSettings::SpawnFrequency)
        .Range(0, 600)
        .Unit("s")
        .Help("Between two new vehicles, over all lines");
}

void TrafficPublicVehicleSettings::AddTo(EntityManager& entities, Entity vehicle) const {
    // The set goes on first, because the values and switches below belong to components in it.
    entities.Add(vehicle, VehicleComponents());
    entities.Set(vehicle, TrafficPublicIdleSettingsComponent{minMaxIdleTime.x, minMaxIdleTime.y, idleTimeAfterStop});
    const Int2 count = minMaxPedestrianExitCount;
    // A maximum below the minimum is raised to it: 5 and 3 become 5 and 5.
    entities.Set(vehicle, TrafficPublicExitSettingsComponent{count.x, std::max(count.x, count.y), enterExitDelayDuration});
    entities.Switch<TrafficPublicExitCompleteTag>(vehicle, false);
    entities.Switch<TrafficPublicProccessExitTag>(vehicle, false);
}

BAKER(TrafficPublicEntityAuthoring) {
    authoring.AddTo(baker.Entities(), baker.Self());
    // This follows the designer's choice, while JoinLine gives the same tag to whatever vehicle it
    // puts on a line.
    if (authoring.predefinedRoad) baker.Add<TrafficFixedRouteTag>(baker.Self());
}

ComponentSet TrafficPublicRuntimeEntityAuthoring::GetComponentSet() const { return VehicleComponents(); }

}  // namespace city
