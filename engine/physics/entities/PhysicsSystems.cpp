// The step of the entities' physics, in its order.
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/physics/entities/EntityPhysics.h"

namespace engine {

using physics::EntityPhysics;

namespace {

// Narrows a query to the entities whose world index is the simulated one, so that bodies set aside
// under another index are left out.
template <typename... Terms>
struct SimulatedBodies : Query<Terms..., Present<PhysicsWorldIndex>> {
    SimulatedBodies() { this->Filter(PhysicsWorldIndex{.Value = PhysicsWorldIndex::Simulated}); }
};

// A body needs a collider or a velocity, and a place from at least one of the two transforms.
template <typename... Terms>
using AllBodies = SimulatedBodies<Terms..., Any<BodyCollider, BodyVelocity>, Any<LocalTransform, LocalToWorld>>;

}  // namespace

// Visits only the chunks that were written, and all bodies only in a step in which some have left.
struct BuildPhysicsWorldSystem : System {
    // The only instance for its world. The other systems reach it through EntityPhysics::Of, so
    // this system has to exist for them to run.
    EntityPhysics Physics;

    AllBodies<> all_;
    AllBodies<Maybe<const LocalTransform>, Maybe<const LocalToWorld>, Maybe<const Parent>, Maybe<const BodyCollider>,
              Maybe<const BodyVelocity>, Maybe<const BodyMass>, Maybe<const BodyDamping>, Maybe<const BodyGravityFactor>,
              Maybe<const BodyRestingPlace>,
              Changed<LocalTransform, LocalToWorld, BodyCollider, BodyVelocity, BodyMass, BodyDamping, BodyGravityFactor>>
        changed_;

    void OnUpdate() override {
        changed_.Each([&](Entity entity, const LocalTransform* local, const LocalToWorld* world, const Parent* parent,
                          const BodyCollider* collider, const BodyVelocity* velocity, const auto*... rest) {
            // An entity under a parent is placed by its world transform, and its velocity is
            // withheld below, so that it follows its parent instead of moving by itself.
            const bool isFree = local && !(parent && world);
            const LocalTransform place = isFree ? *local : LocalTransform{world->Position, world->Rotation, world->Scale};
            // The remaining records are passed on in the order of the query, which must stay that
            // of the last fields of BodyRecords: mass, damping, gravity factor, resting place.
            Physics.Take(entity, {place, collider, isFree ? velocity : nullptr, rest...});
        });
        // Changed bodies have been taken by now, so a difference means that some have left: 100
        // entities against 101 bodies leave one to remove.
        if (all_.Count() == Physics.Count()) return;
        // Want uses the stored body without a check, so this may only run after the pass above has
        // taken the new entities.
        all_.Each([&](Entity entity) { Physics.Want(entity); });
        Physics.RemoveUnwanted();
    }
};
SYSTEM(BuildPhysicsWorldSystem).In<PhysicsInitializationPhase>().WithWorld();

EntityPhysics& EntityPhysics::Of(const World& world) {
    auto* system = world.FindSystem<BuildPhysicsWorldSystem>();
    // There is nothing sensible to return for a world without these systems, so the caller is told
    // at once.
    if (!system) throw std::logic_error("this world has no physics phases");
    return system->Physics;
}

struct SolveBodiesSystem : System {
    MaybeSingleton<PhysicsStep> settings_;

    void OnUpdate() override {
        // A world without a PhysicsStep of its own is solved with the default settings.
        EntityPhysics::Of(GetWorld()).Solve(settings_ ? *settings_ : PhysicsStep{}, Time().Elapsed, Time().Delta);
    }
};
SYSTEM(SolveBodiesSystem).In<PhysicsSimulationPhase>().WithWorld();

// Systems put in this group run when the step is solved but not yet written to the entities.
GROUP(BeforeBodyExportPhase).In<PhysicsSimulationPhase>().After<SolveBodiesSystem>();

struct ExportBodiesSystem : System {
    SimulatedBodies<const LocalTransform, const BodyVelocity, BodyInterpolationBuffer> remembering_;

    void OnUpdate() override {
        // This has to come before Export, which overwrites the transforms. The buffer then holds
        // the pose and velocity from before the step, and smoothing can draw between the two.
        remembering_.Each([](const LocalTransform& place, const BodyVelocity& velocity, BodyInterpolationBuffer& before) {
            before = {{place.Position, place.Rotation}, velocity};
        });
        EntityPhysics::Of(GetWorld()).Export(Entities());
    }
};
SYSTEM(ExportBodiesSystem).In<PhysicsSimulationPhase>().After<BeforeBodyExportPhase>().WithWorld();

struct PhysicsEventsSystem : System {
    // Runs after the export, so whoever reads the events finds the entities already at their new
    // poses.
    void OnUpdate() override { EntityPhysics::Of(GetWorld()).RaiseEvents(Entities()); }
};
SYSTEM(PhysicsEventsSystem).In<PhysicsSimulationPhase>().After<ExportBodiesSystem>().WithWorld();

}  // namespace engine
