/*
 * Bakes an obstacle as a car-like entity with health, faction and bounds, so that traffic can find
 * it. The size comes from physicsShape if that is set, else from navMeshObstacle, else from a
 * shape on the object itself.
 */
#include "city/vehicles/ObstacleAuthoring.h"

#include "city/core/CullComponents.h"
#include "city/traffic/Components.h"
#include "city/vehicles/Components.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Components.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(ObstacleAuthoring) {
    field("physicsShape", &ObstacleAuthoring::physicsShape).Help("Gives its bounds");
    field("navMeshObstacle", &ObstacleAuthoring::navMeshObstacle).Help("Else this does; else the shape of its own object");
}

// Traffic finds it by casts, which hit colliders.
static void AddCollider(Baker& baker, const BoundsComponent& bounds) {
    // The box is divided by the entity's scale, because that scale applies to the collider as
    // well: a size of 4 at scale 2 is stored as 2.
    const float scale = baker.Entities().Get<LocalToWorld>(baker.Self()).Scale;
    baker.Add(baker.Self(), BodyCollider{.Shape = PhysicsShape::Box(bounds.Size / scale, {bounds.Center / scale}),
                                         .Filter = {.BelongsTo = CollisionCategories::CarsAndObstacles}});
    baker.Add(baker.Self(), PhysicsWorldIndex());
}

BAKER(ObstacleAuthoring) {
    baker.Add(baker.Self(), ComponentSet::Of<ObstacleTag, FactionTypeComponent, HealthComponent, VelocityComponent, CarTag,
                                             CarModelComponent, AliveTag, InViewOfCameraTag, TrafficCustomRaycastTargetTag>());
    const auto* shape = authoring.physicsShape ? authoring.physicsShape.Get() : authoring.Owner().Get<PhysicsShapeAuthoring>();
    // The shape may belong to another object, and a cast that hits it meets that object's entity,
    // so this one needs the tag too.
    if (shape) baker.Add<TrafficCustomRaycastTargetTag>(baker.Of(shape));
    if (const NavMeshObstacle* box = authoring.navMeshObstacle.Get(); box && !authoring.physicsShape) {
        const BoundsComponent bounds{box->Size * authoring.Owner().Scale(), box->Center};
        // A shape on the object already gives casts something to hit, although the bounds come
        // from the navigation box.
        if (!shape) AddCollider(baker, bounds);
        return baker.Add(baker.Self(), bounds);
    }
    if (!shape) {
        Log::Warning("{}: an obstacle without a shape has no size, and no car finds it. Add a PhysicsShapeAuthoring.",
                     authoring.Name());
        return;
    }
    const Solid box = shape->Shape({}, shape->Owner().Scale()).Box();
    // The rounding radius lies outside the half size, so it counts on both sides: a half of 1 with
    // a radius of 0.1 gives 2.2.
    baker.Add(baker.Self(), BoundsComponent{(box.Half + box.Radius) * 2.0f, box.Center});
}

}  // namespace city
