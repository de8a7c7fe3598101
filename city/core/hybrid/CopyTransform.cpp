/*
 * Carries places between scene objects and their entities, in both directions, over the
 * SceneObjectLink. The authoring classes set up link and transforms, and the systems then copy
 * each frame: from the object to the entity before culling, or from the entity to the object.
 * Bodies of the simulated physics world have a third way: a recorder notes their state in each
 * step, and an interpolating system works out a smooth pose for the frames between steps.
 */
#include "city/core/CopyTransform.h"

#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "engine/baking/Baker.h"
#include "engine/entities/System.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CopyTransformFromSceneObjectAuthoring) {}
COMPONENT(CopyTransformToSceneObjectAuthoring) {}
COMPONENT(EntityHybridTrackerRuntimeAuthoring) {
    field("objectToTrack", &EntityHybridTrackerRuntimeAuthoring::objectToTrack)
        .Help("It follows the entity; none: this object");
}
COMPONENT(CullPointRuntimeAuthoring) {}
COMPONENT(PlayerTrackerAuthoring) {}

namespace {

void TrackPlayer(EntityManager& entities, Entity entity, SceneObject& object) {
    entities.Add(entity, ComponentSet::Of<CopyTransformToSceneObject, PlayerTrackerTag>());
    AttachAtObject(entities, entity, object);
}

// Dead reckoning from the start of the last step, with a velocity that goes over to the one at its end.
RigidTransform PoseBetweenSteps(const InterpolateTransformData& start, const BodyVelocity& now, const BodyMass& mass,
                                float timeAhead, float stepLength) {
    // For a step of 0.02 s and a time ahead of 0.005 s the share is 0.25: the old velocity acts
    // for 0.00375 s, the blended one for 0.00125 s. Past a full step the share stays 1 and the
    // body goes on with the new velocity alone. stepLength must not be 0.
    const float share = std::clamp(timeAhead / stepLength, 0.0f, 1.0f);
    const BodyVelocity& before = start.PreviousVelocity;
    const BodyVelocity between{Lerp(before.Linear, now.Linear, share), Lerp(before.Angular, now.Angular, share)};
    const RigidTransform partWay = Integrated(start.PreviousTransform, before, mass, (1 - share) * timeAhead);
    return Integrated(partWay, between, mass, share * timeAhead);
}

}  // namespace

// Both transforms are filled, so the entity has a valid place in the world even before the
// transform phase has run.
void AttachAtObject(EntityManager& entities, Entity entity, SceneObject& object) {
    entities.Add(entity, SceneObjectLink{.Object = object});
    entities.Add(entity, LocalTransform{object.Position(), object.Rotation()});
    entities.Add(entity, LocalToWorld{object.Position(), object.Rotation()});
}

Entity CreatePlayerTracker(EntityManager& entities, SceneObject& object) {
    const Entity tracker = entities.Create();
    TrackPlayer(entities, tracker, object);
    return tracker;
}

void CopyTransformFromSceneObjectAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    AttachAtObject(entities, entity, root);
}

void CopyTransformToSceneObjectAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    entities.Add(entity, SceneObjectLink{.Object = root});
}

// The entity moves objectToTrack if that is set, and otherwise the object that holds this
// component.
void EntityHybridTrackerRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    CopyTransformToSceneObjectAuthoring::Initialize(entities, objectToTrack ? *objectToTrack : root, entity);
}

ComponentSet CullPointRuntimeAuthoring::GetComponentSet() const { return ComponentSet::Of<CullPointTag>(); }

// A cull point needs an entity and a link to its object. Both are added only if missing, so an
// object that already has its own entity authoring keeps it.
void CullPointRuntimeAuthoring::OnCreate() {
    if (!Owner().Get<CopyTransformFromSceneObjectAuthoring>()) Owner().Add<CopyTransformFromSceneObjectAuthoring>();
    if (!Owner().Get<RuntimeEntityAuthoringBase>()) Owner().Add<RuntimeEntityAuthoring>();
}

BAKER(PlayerTrackerAuthoring) { TrackPlayer(baker.Entities(), baker.Self(), authoring.Owner()); }

struct CopyTransformFromSceneObjectSystem : System {
    Query<On<CopyTransformFromSceneObject>, const SceneObjectLink, LocalTransform, Maybe<LocalToWorld>> followers_{Required};

    void OnUpdate() override {
        // LocalToWorld is optional here, and world is null for entities without it.
        followers_.Each([](const SceneObjectLink& link, LocalTransform& local, LocalToWorld* world) {
            const SceneObject* object = link.Object.Get();
            // If the object is gone, the entity keeps its last place.
            if (!object) return;
            local.Position = object->Position();
            local.Rotation = object->Rotation();
            // Culling comes next, long before the transform phase.
            if (world) *world = {local.Position, local.Rotation, world->Scale};
        });
    }
};

struct CopyTransformToSceneObjectSystem : System {
    Query<On<CopyTransformToSceneObject>, const SceneObjectLink, const LocalToWorld> leaders_{Required};

    void OnUpdate() override {
        leaders_.Each([&](Entity entity, const SceneObjectLink& link, const LocalToWorld& place) {
            SceneObject* object = link.Object.Get();
            if (!object) return;
            Vec3 position = place.Position;
            // These objects keep their own height and take only x, z and the rotation: with the
            // entity at height 0 and the object at 1.3, the object stays at 1.3.
            if (Entities().Has<HybridPhysicsObjectTag>(entity)) position.y = object->Position().y;
            object->SetPositionAndRotation(position, place.Rotation);
        });
    }
};

struct InterpolateStateRecorderSystem : System {
    Query<InterpolateTransformData, const LocalTransform, const BodyVelocity, Present<PhysicsWorldIndex>> bodies_{Required};

    void OnCreate() override { bodies_.Filter(PhysicsWorldIndex{.Value = PhysicsWorldIndex::Simulated}); }
    void OnUpdate() override {
        const double stepTime = PhysicsWorld::Of(GetWorld()).StepTime();
        bodies_.Each([&](InterpolateTransformData& start, const LocalTransform& place, const BodyVelocity& velocity) {
            // Written before the step's results reach the components, so place and velocity are
            // still those of the step's start. The step time marks which step they belong to.
            start = {{place.Position, place.Rotation}, velocity, stepTime};
        });
    }
};

struct InterpolateTransformToSceneObjectSystem : System {
    Query<const InterpolateTransformData, const SceneObjectLink, const BodyVelocity, Maybe<const BodyMass>,
          Present<PhysicsWorldIndex>>
        bodies_{Required};

    void OnCreate() override { bodies_.Filter(PhysicsWorldIndex{.Value = PhysicsWorldIndex::Simulated}); }
    void OnUpdate() override {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        // Without a step length there is nothing to interpolate, and the share would be a division
        // by zero.
        if (physics.StepLength() == 0) return;
        // Never negative: when the last step lies ahead of the frame's clock, the pose is the one
        // at the step's start.
        const float timeAhead = std::max(0.0f, static_cast<float>(Time().Elapsed - physics.StepTime()));
        bodies_.Each([&](const InterpolateTransformData& start, const SceneObjectLink& link, const BodyVelocity& velocity,
                         const BodyMass* mass) {
            // A body that is new, or was parked, has nothing to go on from until its next step.
            if (!link.Object || start.StepTime != physics.StepTime()) return;
            // The velocity comes from the component after the step, and start holds the one before
            // it. A body without BodyMass uses the default one.
            const RigidTransform pose =
                PoseBetweenSteps(start, velocity, mass ? *mass : BodyMass(), timeAhead, physics.StepLength());
            link.Object->SetPositionAndRotation(pose.Position, pose.Rotation);
        });
    }
};

// First in its group, so the systems after it already see the new places.
SYSTEM(CopyTransformFromSceneObjectSystem).In<PreEarlyJobGroup>().First().WithWorld();
SYSTEM(CopyTransformToSceneObjectSystem).In<InitGroup>().First().WithWorld();
SYSTEM(InterpolateStateRecorderSystem).In<BeforeBodyExportPhase>().WithWorld();
SYSTEM(InterpolateTransformToSceneObjectSystem).In<TransformPhase>().Last().WithWorld();

}  // namespace city
