#include "city/vehicles/ObstacleAuthoring.h"

#include "city/core/CullComponents.h"
#include "city/vehicles/Components.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(ObstacleAuthoring) {
    field("physicsShape", &ObstacleAuthoring::physicsShape).Help("Gives its bounds");
    field("navMeshObstacle", &ObstacleAuthoring::navMeshObstacle).Help("Else this does; else the shape of its own object");
}

BAKER(ObstacleAuthoring) {
    baker.Add(baker.Self(), ComponentSet::Of<ObstacleTag, FactionTypeComponent, HealthComponent, VelocityComponent, CarTag,
                                             CarModelComponent, AliveTag, InViewOfCameraTag>());
    if (const NavMeshObstacle* box = authoring.navMeshObstacle.Get(); box && !authoring.physicsShape)
        return baker.Add(baker.Self(), BoundsComponent{box->Size * authoring.Owner().Scale(), box->Center});
    const auto* shape = authoring.physicsShape ? authoring.physicsShape.Get() : authoring.Owner().Get<PhysicsShapeAuthoring>();
    if (!shape) {
        Log::Warning("{}: an obstacle without a shape has no size, and no car finds it. Add a PhysicsShapeAuthoring.",
                     authoring.Name());
        return;
    }
    const Solid box = shape->Shape({}, shape->Owner().Scale()).Box();
    baker.Add(baker.Self(), BoundsComponent{(box.Half + box.Radius) * 2.0f, box.Center});
}

}  // namespace city
