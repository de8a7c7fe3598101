#include "city/traffic/spawning/TrafficCarEntityAuthoring.h"

#include "city/traffic/CustomTrafficCars.h"
#include "city/traffic/TrafficEntityBakingUtils.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficCarEntityAuthoring) {
    field.Base<CarEntityAuthoringBase>();
    field("trafficGroup", &TrafficCarEntityAuthoring::trafficGroup).Help("Lanes may be closed to it");
    field("baseOffset", &TrafficCarEntityAuthoring::baseOffset).Unit("m").Help("Height of its origin above the road");
}

void TrafficCarEntityAuthoring::Bake(Baker& baker) {
    CarEntityAuthoringBase::Bake(baker);
    TrafficEntityBakingUtils::AddTrafficComponents(baker.Entities(), baker.Self(), trafficGroup);
    baker.Entities().Edit<TrafficSettingsComponent>(baker.Self()).OffsetY = baseOffset;
    if (std::ranges::any_of(Owner().GetAll<ICustomTrafficCar>(), &ICustomTrafficCar::CustomHandling))
        baker.Entities().Remove<TrafficDefaultTag>(baker.Self());
}

COMPONENT(TrafficCarRuntimeAuthoring) {}

ComponentSet TrafficCarRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<TrafficTag, AliveTag, CarTag, TrafficStateComponent, TrafficIdleTag, HasDriverTag>();
}

void TrafficCarRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Switch<TrafficIdleTag>(entity, false);
}

BAKER(TrafficCarNavigationOverride) { baker.Add<TrafficDestinationSharedConfig>(baker.Self(), authoring); }

COMPONENT(VehicleOverrideTypeAuthoring) { field("EntityType", &VehicleOverrideTypeComponent::EntityType); }
BAKER(VehicleOverrideTypeAuthoring) { baker.Add<VehicleOverrideTypeComponent>(baker.Self(), authoring); }

}  // namespace city
