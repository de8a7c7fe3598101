#pragma once

#include "city/core/EntityPools.h"
#include "city/core/RuntimeEntityAuthoring.h"
#include "engine/physics/Components.h"

// How an entity and the scene object of its SceneObjectLink follow each other.
namespace city {

// The entity takes the object's pose at the start of the early simulation.
struct CopyTransformFromSceneObject {};
// The object takes the entity's pose of the last frame, at the very beginning of a frame.
struct CopyTransformToSceneObject : Switchable {};
// With it, the object keeps its own height.
struct HybridPhysicsObjectTag {};

// The entity is a body, and the object shows it between two steps. This is what the last step began with.
struct InterpolateTransformData {
    RigidTransform PreviousTransform;
    BodyVelocity PreviousVelocity;
    double StepTime = -1;  // of that step
};

// These need a RuntimeEntityAuthoringBase on their object.
class CopyTransformFromSceneObjectAuthoring : public Component,
                                              public IRuntimeEntityComponentSetProvider,
                                              public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override { return ComponentSet::Of<CopyTransformFromSceneObject>(); }
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

class CopyTransformToSceneObjectAuthoring : public Component,
                                            public IRuntimeEntityComponentSetProvider,
                                            public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override { return ComponentSet::Of<CopyTransformToSceneObject>(); }
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// Lets an object follow the entity of this one.
class EntityHybridTrackerRuntimeAuthoring : public CopyTransformToSceneObjectAuthoring {
public:
    Ref<SceneObject> objectToTrack;  // none: its own

    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// Makes its object the cull point, in place of a baked one. It adds the two components that it needs, if they are missing.
class CullPointRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider {
public:
    ComponentSet GetComponentSet() const override;
    void OnCreate() override;
};

// Its object stands where the player stands. It must lie outside the SubScene.
class PlayerTrackerAuthoring : public Component {};

// Links the two, and puts the entity where the object is.
void AttachAtObject(EntityManager& entities, Entity entity, SceneObject& object);
// Makes an entity that keeps the object at the player's place.
Entity CreatePlayerTracker(EntityManager& entities, SceneObject& object);

}  // namespace city
