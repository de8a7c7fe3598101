/*
 * Lets scene objects bring their own data to the entities that stand for them. In each of these
 * parts GetComponentSet names the components an entity needs, and Initialize, where there is one,
 * fills them in; it counts on the set being there. Reset looks for defaults in the scene, and the
 * frame methods keep the speed for the sound up to date or draw the bounds. Entry points and cars
 * refer to each other through the entities of their objects.
 */
#include "city/vehicles/CarRuntimeAuthorings.h"

#include "city/core/CopyTransform.h"
#include "city/core/CullComponents.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/pedestrians/Components.h"
#include "city/traffic/Components.h"
#include "city/utility/DebugShapes.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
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
    field("id", &CarModelRuntimeAuthoring::id).Help("Its name in that collection, in place of its number");
}
COMPONENT(VelocityRuntimeAuthoring) { field("rb", &VelocityRuntimeAuthoring::rb); }
COMPONENT(CarSoundRuntimeAuthoring) {}
COMPONENT(VehicleEntryRuntimeAuthoring) { field("parent", &VehicleEntryRuntimeAuthoring::parent).Help("The car"); }
COMPONENT(CarCapacityRuntimeAuthoring) {
    field("maxCapacity", &CarCapacityRuntimeAuthoring::maxCapacity).Range(0, 40);
    field("entryPoints", &CarCapacityRuntimeAuthoring::entryPoints);
}
ASSET(CustomRaycastTargetHybridComponent) { field.Base<HybridComponentBase>(); }

void BoundsRuntimeAuthoring::Reset() {
    // Inside out at first, so that the first mesh sets both corners. If no mesh is found, low
    // stays above high and the authored bounds are kept.
    Vec3 low(INFINITY), high(-INFINITY);
    for (const MeshRenderer* renderer : Owner().GetAllInChildren<MeshRenderer>()) {
        const Meshes::Entry* mesh = Meshes::Find(renderer->SharedMesh());
        if (!mesh) continue;
        // Only the scale of the object itself goes in. Its position and rotation stay out, as they
        // are applied when the bounds are used, as in OnLateFrame.
        const Placement scaled = Placement::Of(Zero, Identity, Owner().Scale());
        const MeshBounds bounds = scaled.ToWorld(Placement::Of(renderer->Owner(), &Owner())).ToWorld(mesh->Bounds);
        // Centre and size become corners here and are turned back at the end: boxes of 1 m around
        // 0 and 2 span from -0.5 to 2.5, which makes a size of 3 and a centre of 1.
        low = glm::min(low, bounds.Center - bounds.Size / 2.0f);
        high = glm::max(high, bounds.Center + bounds.Size / 2.0f);
    }
    if (low.x > high.x) return;
    boundsSize = high - low;
    boundsCenter = (low + high) / 2.0f;
}

ComponentSet BoundsRuntimeAuthoring::GetComponentSet() const {
    // The choice is made when the set is asked for; changing addObstacleComponent later does not
    // by itself add or remove the tag.
    return addObstacleComponent ? ComponentSet::Of<BoundsComponent, ObstacleTag>() : ComponentSet::Of<BoundsComponent>();
}

void BoundsRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Set(entity, BoundsComponent{boundsSize, boundsCenter});
}

void BoundsRuntimeAuthoring::OnLateFrame() {
    const Quat rotation = Owner().Rotation();
    if (drawBounds) {
        // The box is drawn from half its size, measured from the centre, which has to turn with
        // the object.
        BoxCastExtension::DrawBox({Owner().Position() + rotation * boundsCenter, boundsSize / 2.0f, rotation},
                                  Color{1, 1, 1, 1});
    }
}

void CarModelRuntimeAuthoring::Reset() {
    // A collection that has been assigned is never replaced by the one found in the scene.
    if (const auto* holder = GetStage().FindFirst<VehicleDataHolder>(); holder && !vehicleDataCollection)
        vehicleDataCollection = holder->vehicleDataCollection;
}

ComponentSet CarModelRuntimeAuthoring::GetComponentSet() const { return ComponentSet::Of<CarModelComponent>(); }

void CarModelRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    // The name goes before the number, but only a collection can resolve it. Without one, carModel
    // is used even if an id is set.
    const bool isNamed = !id.empty() && vehicleDataCollection;
    entities.Set(entity, CarModelComponent{isNamed ? vehicleDataCollection->GetCarModelIndexByID(id) : carModel});
}

void VelocityRuntimeAuthoring::Reset() {
    if (!rb) rb = Owner().GetInChildren<RigidBody>();
}

ComponentSet VelocityRuntimeAuthoring::GetComponentSet() const { return ComponentSet::Of<VelocityComponent, SpeedComponent>(); }

void VelocityRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    // The link is added here and not named in the set, because it only makes sense with a body.
    // Without one the entity still has its velocity and speed components, but nothing here ties
    // them to the physics.
    if (rb) entities.Add(entity, RigidBodyLink{.Body = rb});
    else Log::Error("VelocityRuntimeAuthoring. {} rigidbody not found.", root.Name());
}

// Nothing culls such an entity, so it always counts as in view. The player leaves out what is too far away to be heard.
ComponentSet CarSoundRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<CarSoundData, CarUpdateSound, HasSoundTag, SpeedComponent, AliveTag, HasDriverTag,
                            CarEngineStartedTag, InViewOfCameraTag>();
}

void CarSoundRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    // Both are in the set but start switched off, so the entity has them without counting as
    // sounding yet.
    entities.Switch<CarUpdateSound>(entity, false);
    entities.Switch<HasSoundTag>(entity, false);
}

// Carries the speed of the body over to the entity in each frame. It is a length, so it is
// positive in reverse too. Until the object has both a body and an entity, the frame is skipped.
void CarSoundRuntimeAuthoring::OnFrame() {
    const auto* body = Owner().Get<RigidBody>();
    const Entity car = EntityOf(Owner());
    if (body && car) DefaultWorldUtils::EntityManager().Edit<SpeedComponent>(car).Value = Length(body->Velocity());
}

ComponentSet VehicleEntryRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<VehicleLinkComponent, CopyTransformFromSceneObject, NodeSettingsComponent>();
}

void VehicleEntryRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    // Ties the entity to this object, so that the entry point goes where the car takes it.
    AttachAtObject(entities, entity, root);
    entities.Set(entity, NodeSettingsComponent{.NodeType = PedestrianNodeType::TrafficPublicEntry, .SumWeight = 1});
    // The car's entity is read once, so the car has to have its entity before its entry points are
    // initialized. Without a parent that can have one, the link keeps its default and the error
    // tells which object is at fault.
    if (auto* car = parent ? parent->Get<IHybridEntityRef>() : nullptr)
        entities.Set(entity, VehicleLinkComponent{car->RelatedEntity()});
    else Log::Error("{}: this entry point leads into no car. Set its parent to an object that has an entity.", root.Name());
}

ComponentSet CarCapacityRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<VehicleEntryElement, CarCapacityComponent>();
}

void CarCapacityRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    if (entryPoints.empty()) Log::Error("{} Entry points not assigned!", root.Name());
    // The second number is drawn at random within the capacity, so that cars of one kind do not
    // all start alike.
    entities.Set(entity, CarCapacityComponent{maxCapacity, SharedRandom().NextInt(0, maxCapacity)});
    // Emptied first, or a second call would list each door twice.
    entities.Buffer<VehicleEntryElement>(entity).Clear();
    for (const Ref<VehicleEntryRuntimeAuthoring>& point : entryPoints) {
        // The entity hangs on the object of the entry point, not on the authoring part itself. An
        // empty reference and an object without an entity end the same way: an error, and the
        // remaining doors are still added.
        auto* link = point ? point->Owner().Get<IHybridEntityRef>() : nullptr;
        if (!link) {
            Log::Error("{} has null entry!", root.Name());
            continue;
        }
        // The side follows from the place relative to the direct parent of the point, so a parent
        // shifted sideways in the car would change the result. A door at exactly 0 counts as left.
        const VehicleEntryElement door{.EntryPointEntity = link->RelatedEntity(),
                                       .RightSide = point->Owner().LocalPosition().x > 0};
        entities.Buffer<VehicleEntryElement>(entity).Add(door);
    }
}

// The tag alone is enough: there is no value to fill in.
ComponentSet CustomRaycastTargetHybridComponent::GetComponentSet() const {
    return ComponentSet::Of<TrafficCustomRaycastTargetTag>();
}

}  // namespace city
