#include "city/vehicles/CarRuntimeAuthorings.h"

#include "city/traffic/Components.h"
#include "city/utility/DebugShapes.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/base/Log.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Placement.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(BoundsRuntimeAuthoring) {
    field("boundsSize", &BoundsRuntimeAuthoring::boundsSize).Range(0, 100).Unit("m");
    field("boundsCenter", &BoundsRuntimeAuthoring::boundsCenter).Unit("m");
    field("addObstacleComponent", &BoundsRuntimeAuthoring::addObstacleComponent).Help("Others steer around it");
    field("drawBounds", &BoundsRuntimeAuthoring::drawBounds);
}
COMPONENT(CarModelRuntimeAuthoring) {
    field("vehicleDataCollection", &CarModelRuntimeAuthoring::vehicleDataCollection);
    field("carModel", &CarModelRuntimeAuthoring::carModel).Range(0, 10000);
}
COMPONENT(VelocityRuntimeAuthoring) { field("rb", &VelocityRuntimeAuthoring::rb); }
ASSET(CustomRaycastTargetHybridComponent) { field.Base<HybridComponentBase>(); }

void BoundsRuntimeAuthoring::Reset() {
    Vec3 low(INFINITY), high(-INFINITY);
    for (const MeshRenderer* renderer : Owner().GetAllInChildren<MeshRenderer>()) {
        const Meshes::Entry* mesh = Meshes::Find(renderer->SharedMesh());
        if (!mesh) continue;
        const Placement scaled = Placement::Of(Zero, Identity, Owner().Scale());
        const MeshBounds bounds = scaled.ToWorld(Placement::Of(renderer->Owner(), &Owner())).ToWorld(mesh->Bounds);
        low = glm::min(low, bounds.Center - bounds.Size / 2.0f);
        high = glm::max(high, bounds.Center + bounds.Size / 2.0f);
    }
    if (low.x > high.x) return;
    boundsSize = high - low;
    boundsCenter = (low + high) / 2.0f;
}

ComponentSet BoundsRuntimeAuthoring::GetComponentSet() const {
    return addObstacleComponent ? ComponentSet::Of<BoundsComponent, ObstacleTag>() : ComponentSet::Of<BoundsComponent>();
}

void BoundsRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Set(entity, BoundsComponent{boundsSize, boundsCenter});
}

void BoundsRuntimeAuthoring::OnLateFrame() {
    const Quat rotation = Owner().Rotation();
    if (drawBounds)
        BoxCastExtension::DrawBox({Owner().Position() + rotation * boundsCenter, boundsSize / 2.0f, rotation},
                                  Color{1, 1, 1, 1});
}

void CarModelRuntimeAuthoring::Reset() {
    if (const auto* holder = GetStage().FindFirst<VehicleDataHolder>(); holder && !vehicleDataCollection)
        vehicleDataCollection = holder->vehicleDataCollection;
}

ComponentSet CarModelRuntimeAuthoring::GetComponentSet() const { return ComponentSet::Of<CarModelComponent>(); }

void CarModelRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Set(entity, CarModelComponent{carModel});
}

void VelocityRuntimeAuthoring::Reset() {
    if (!rb) rb = Owner().GetInChildren<RigidBody>();
}

ComponentSet VelocityRuntimeAuthoring::GetComponentSet() const { return ComponentSet::Of<VelocityComponent, SpeedComponent>(); }

void VelocityRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    if (rb) entities.Add(entity, RigidBodyLink{.Body = rb});
    else Log::Error("VelocityRuntimeAuthoring. {} rigidbody not found.", root.Name());
}

ComponentSet CustomRaycastTargetHybridComponent::GetComponentSet() const {
    return ComponentSet::Of<TrafficCustomRaycastTargetTag>();
}

}  // namespace city
