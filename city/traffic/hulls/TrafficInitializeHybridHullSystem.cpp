#include "city/traffic/hulls/TrafficInitializeHybridHullSystem.h"

#include "city/core/CopyTransform.h"
#include "city/core/Groups.h"
#include "city/utility/EnumMembers.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/base/Log.h"

namespace city {

void TrafficInitializeHybridHullSystem::OnUpdate() {
    if (!pool_) return;
    for (const Entity car : bare_.Snapshot()) {
        Entities().Switch<CarLoadHullTag>(car, false);
        GiveHull(car, Entities().Get<CarLoadHullTag>(car).TrafficEntityType, Entities().Get<CarModelComponent>(car).Value);
    }
}

void TrafficInitializeHybridHullSystem::GiveHull(Entity car, EntityType type, int model) {
    SceneObject* hull = pool_->GetCarGo(type, model);
    if (!hull) {
        return Log::Information("TrafficInitializeHybridHullSystem. Hybrid hull type '{}' Model '{}' not found.",
                                EnumExtension::GetName(type), model);
    }
    const LocalTransform place = Entities().Get<LocalTransform>(car);
    hull->SetPositionAndRotation(place.Position, place.Rotation);
    Entities().Add(car, SceneObjectLink{.Object = hull});
    if (auto* reference = hull->Get<IVehicleEntityRef>()) reference->Initialize(car);

    if (type != EntityType::HybridEntityScenePhysics) Entities().Switch<CopyTransformToSceneObject>(car, true);
    else if (!LinkAdapter(car, *hull)) {
        Log::Information(
            "TrafficInitializeHybridHullSystem. HybridEntityScenePhysics Model '{}' 'CarEntityAdapter' component not found.",
            model);
    }
}

bool TrafficInitializeHybridHullSystem::LinkAdapter(Entity car, SceneObject& hull) {
    auto* adapter = hull.Get<PhysicsHybridEntityAdapter>();
    if (!adapter) return false;
    if (!adapter->CullPhysics()) adapter->SetPhysicsState(CullState::InViewOfCamera);
    if (auto* driven = dynamic_cast<CarEntityAdapter*>(adapter)) {
        Entities().Add(car, CarEntityAdapterLink{.Adapter = driven});
        if (const auto* arcade = hull.Get<ArcadeVehicleController>()) Entities().Add(car, arcade->SteeringData());
    } else {
        Entities().Add(car, PhysicsHybridEntityAdapterLink{.Adapter = adapter});
        Entities().Add(car, RigidBodyLink{.Body = adapter->rb});
    }
    return true;
}

SYSTEM(TrafficInitializeHybridHullSystem).In<StructuralSystemGroup>();

}  // namespace city
