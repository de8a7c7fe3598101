/*
 * Takes bodies out of the physics simulation while they are culled and brings them back when they
 * come near. A body keeps its components; what changes is its PhysicsWorldIndex, so parking and
 * reverting are cheap opposites. The cull tags choose the bodies, and the culling systems must
 * have switched those tags before the queries here mean anything. Baking sets the starting side,
 * and a startup command turns on the systems that have to wait for the scene.
 */
#include "city/core/CullPhysics.h"

#include "city/core/Components.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Groups.h"
#include "city/core/StartupCommands.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

namespace city {

// Velocity, mass and collider stay on the body, so RevertBody has nothing to rebuild. Smoothing is
// switched off rather than removed, and only where the tag exists.
void ParkBody(EntityManager& entities, Entity body) {
    entities.Add(body, PhysicsWorldIndex{.Value = PhysicsWorldIndex::Parked});
    if (entities.Has<BodySmoothingTag>(body)) entities.Switch<BodySmoothingTag>(body, false);
}

void RevertBody(EntityManager& entities, Entity body) {
    if (entities.Has<BodyVelocity>(body)) {
        // The speed from before parking is not trusted to be current. A body with a
        // VelocityComponent goes on at that value, and one without it starts from rest.
        const auto* moving = entities.TryGet<VelocityComponent>(body);
        entities.Set(body, BodyVelocity{.Linear = moving ? moving->Value : Zero});
    }
    entities.Add(body, PhysicsWorldIndex{});
    if (!entities.Has<BodyInterpolationBuffer>(body)) return;
    // The tag may still be here, switched off by ParkBody, so it is switched on as well as added.
    entities.Add<BodySmoothingTag>(body);
    entities.Switch<BodySmoothingTag>(body, true);
}

void RemoveBody(EntityManager& entities, Entity body) {
    // The fold calls Remove once for each listed type, from left to right. CullPhysicsTag goes
    // too, so the parking queries no longer find the body.
    const auto remove = [&]<typename... Ts>() { (entities.Remove<Ts>(body), ...); };
    remove.operator()<BodyVelocity, BodyMass, BodyCollider, BodyDamping, BodyGravityFactor, BodySmoothingTag,
                      BodyInterpolationBuffer, PhysicsWorldIndex, CullPhysicsTag, CustomCullPhysicsTag>();
}

namespace {

// Being close is not enough to stay simulated: a body in the permitted range is parked like a
// culled one. In the PreInitInCamera state neither of the two tags is on, so such a body is not
// picked.
template <typename... Terms>
using BodiesToPark =
    LiveBodies<Terms..., On<CullPhysicsTag>, Any<InPermittedRangeTag, CulledEventTag>, NotOn<InViewOfCameraTag>>;

}  // namespace

struct CullPhysicsSystem : System {
    BodiesToPark<Present<BodyVelocity>> bodies_;

    void OnUpdate() override {
        // From the back: when the camera turns round all leave their table, and none has to be moved into a gap first.
        const auto& bodies = bodies_.Snapshot();
        // The test comes before the decrement: three bodies are visited as 2, 1, 0, and an empty
        // list ends at once without the unsigned index wrapping round.
        for (size_t i = bodies.size(); i-- > 0;) ParkBody(Entities(), bodies[i]);
    }
};
SYSTEM(CullPhysicsSystem).In<MainThreadEventGroup>();

struct RevertCulledPhysicsSystem : System {
    // Bodies with a CustomCullPhysicsTag are not reverted here, though CullPhysicsSystem does not
    // leave them out.
    BodiesToRevert<Absent<CustomCullPhysicsTag>> bodies_;

    void OnUpdate() override {
        for (const Entity body : bodies_.Snapshot()) RevertBody(Entities(), body);
    }
};
SYSTEM(RevertCulledPhysicsSystem).In<MainThreadEventGroup>().After<CullPhysicsSystem>();

// This one and the next wait for EnableSceneSystemsCommand: by then everything has its first cull state.
struct CullStaticPhysicsSystem : System {
    BodiesToPark<On<StaticBodyTag>, NotOn<PreInitInCameraTag>> bodies_;

    void OnCreate() override { Enabled = false; }
    void OnUpdate() override {
        for (const Entity body : bodies_.Snapshot()) ParkBody(Entities(), body);
    }
};
SYSTEM(CullStaticPhysicsSystem).In<CullSimulationGroup>().Last();

// Where standing bodies are not parked, nobody needs their cull state.
struct CleanStaticPhysicsSystem : System {
    // Asking for a state that is still on makes this work happen once for each body. With it off,
    // the culling queries pass the body by.
    Query<Touch<CullStateComponent>, On<CullPhysicsTag, StaticBodyTag, CullStateComponent>> bodies_{Required};

    void OnCreate() override { Enabled = false; }
    void OnUpdate() override {
        bodies_.Each([](Touch<CullStateComponent> state) { state.Switch(false); });
    }
};
SYSTEM(CleanStaticPhysicsSystem).In<EarlyJobGroup>();

// The settings have decided which of these exist.
static void EnableSceneSystemsCommand(Component&) {
    World& world = DefaultWorldUtils::DefaultWorld();
    for (System* system : std::initializer_list<System*>{world.FindSystem<RevertCulledPhysicsSystem>(),
                                                         world.FindSystem<CullStaticPhysicsSystem>(),
                                                         world.FindSystem<CleanStaticPhysicsSystem>()})
        if (system) system->Enabled = true;
}
STARTUP_COMMAND(EnableSceneSystemsCommand, EnableSceneSystems);

COMPONENT(CullPhysicsEntityAuthoring) {
    field("preinitEnabling", &CullPhysicsEntityAuthoring::preinitEnabling).Help("It comes back a little before it is seen");
}
BAKER(CullPhysicsEntityAuthoring) {
    const CullStateList states = authoring.preinitEnabling ? CullStateList::PreInit : CullStateList::Default;
    baker.Add<CullPhysicsTag>(baker.Self());
    baker.Add(baker.Self(), CullComponentsExtension::GetComponentSet(states));
}

COMPONENT(IgnoreCullPhysicsAuthoring) {}
BAKER(IgnoreCullPhysicsAuthoring) { baker.Add<IgnoreCullPhysicsTag>(baker.Self()); }

COMPONENT(RemovePhysicsAuthoring) {}
BAKER(RemovePhysicsAuthoring) { baker.Add<RemovePhysicsTag>(baker.Self(Place::None)); }

struct RemovePhysicsBakingSystem : System {
    // Templates are included so that their copies appear without physics too. RemoveBody takes the
    // collider away, so a body does not match again.
    Query<On<RemovePhysicsTag>, Present<BodyCollider>, IncludeTemplates> bodies_{Required};

    void OnUpdate() override {
        for (const Entity body : bodies_.Snapshot()) RemoveBody(Entities(), body);
    }
};
SYSTEM(RemovePhysicsBakingSystem).In<PostBakingGroup>().WithWorld();

// Bodies begin parked, but only where a system will bring them back.
struct CullPhysicsBakingSystem : System {
    LiveBodies<On<CullPhysicsTag>, IncludeTemplates> bodies_;
    Setting<GeneralCoreSettingsDataReference> settings_;

    void OnUpdate() override {
        if (!settings_->CullPhysics) return;
        // With CullPhysics on and CullStaticPhysics off, a moving body is parked and a static one
        // stays simulated.
        for (const Entity body : bodies_.Snapshot())
            if (settings_->CullStaticPhysics || !Entities().Has<StaticBodyTag>(body)) ParkBody(Entities(), body);
    }
};
SYSTEM(CullPhysicsBakingSystem).In<PostBakingGroup>().WithWorld();

}  // namespace city
