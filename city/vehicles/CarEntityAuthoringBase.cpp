#include "city/vehicles/CarEntityAuthoringBase.h"

#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/vehicles/CarComponents.h"
#include "engine/base/Log.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CarEntityAuthoringBase) {
    field("id", &CarEntityAuthoringBase::id).Help("Its model, as in the collection of vehicles; empty: the name of its mesh");
    field("factionType", &CarEntityAuthoringBase::factionType);
    field("carType", &CarEntityAuthoringBase::carType);
    field("boundsSize", &CarEntityAuthoringBase::boundsSize).Range(0.1, 50).Unit("m");
    field("boundsCenter", &CarEntityAuthoringBase::boundsCenter).Range(-50, 50).Unit("m");
}
RECORD(CarWheel) {
    field("position", &CarWheel::Position).Unit("m").Help("Of its centre, from the car's origin");
    field("steering", &CarWheel::Steering);
}
COMPONENT(CarWheelAuthoring) {
    field("wheelRadius", &CarWheelAuthoring::wheelRadius).Range(0.01, 3).Unit("m");
    field("wheels", &CarWheelAuthoring::wheels);
}
COMPONENT(CarCapacityAuthoring) {
    field("maxCapacity", &CarCapacityAuthoring::maxCapacity).Range(0, 40);
    field("entryPoints", &CarCapacityAuthoring::entryPoints);
}

std::string_view CarEntityAuthoringBase::ID() const {
    if (!id.empty()) return id;
    const auto* hull = Owner().GetInChildren<MeshRenderer>();
    return hull ? std::string_view(hull->mesh) : std::string_view();
}

void CarComponents::Add(EntityManager& entities, Entity car, const Kind& kind) {
    entities.Add(car, ComponentSet::Of<CarTag, AliveTag, ObstacleTag, VelocityComponent, CarModelComponent, CarIgnitionData>());
    entities.Add(car, FactionTypeComponent{kind.FactionType});
    entities.Add(car, CarTypeComponent{kind.CarType});
    entities.Add(car, kind.Bounds);
    PoolEntityUtils::AddPoolComponents(entities, car);

    // Near enough to live, until culling knows better.
    entities.Add(car, CullStateComponent{.State = CullState::CloseToCamera});
    entities.Add<InPermittedRangeTag>(car);
    for (const ComponentType* off : {&TypeOf<InViewOfCameraTag>(), &TypeOf<CulledEventTag>()}) {
        entities.Add(car, *off);
        entities.Switch(car, *off, false);
    }
}

void CarEntityAuthoringBase::Bake(Baker& baker) {
    const Entity car = baker.Self();
    CarComponents::Add(baker.Entities(), car, {{boundsSize, boundsCenter}, carType, factionType});
    baker.Add<CullStateBakingTag>(car);
    baker.Add(car, CarRelatedHullComponent{baker.Of(Owner().GetInChildren<MeshRenderer>())});
}

BAKER(CarWheelAuthoring) {
    CarWheelLayout layout;
    layout.Radius = authoring.wheelRadius;
    layout.Wheels = authoring.wheels;
    baker.Add(baker.Self(), layout);
    baker.Add<CarWheelsComponent>(baker.Self());
}

BAKER(CarCapacityAuthoring) {
    const Entity car = baker.Self();
    baker.Add(car, CarCapacityComponent{authoring.maxCapacity, authoring.maxCapacity});
    baker.Add<VehicleEntryElement>(car);
    for (const auto& point : authoring.entryPoints) {
        const Entity entry = baker.Of(point);
        if (!entry) {
            Log::Error("{} has null entry!", authoring.Name());
            continue;
        }
        baker.Entities().Buffer<VehicleEntryElement>(car).Add(
            {.EntryPointEntity = entry, .RightSide = point->LocalPosition().x > 0});
        baker.Add(entry, VehicleLinkComponent{car});
    }
    if (authoring.entryPoints.empty()) Log::Error("{} Entry points not assigned!", authoring.Name());
}

}  // namespace city
