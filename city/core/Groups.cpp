/*
 * Gives each group its place in the frame by naming a parent, an end of that parent where it
 * matters, and neighbours to run before or after. In the simulation phase, structural work comes
 * before BeginSimulationPoint, early jobs follow it, then the fixed step with physics, then
 * SimulationGroup. Moving a line can change the frame where no rule orders two neighbours. The
 * indentation is for the reader only: In() decides the parent.
 */
#include "city/core/Groups.h"

#include "engine/entities/SystemType.h"

// The city's frame, from top to bottom. Neighbours that nothing orders run as they stand here.
namespace city {

// These two systems are only named here, so that groups can be ordered against them.
struct CopyTransformFromSceneObjectSystem;
struct CopyTransformToSceneObjectSystem;

// clang-format off
GROUP(InitGroup)                            .In<InitializationPhase>().First().Before<BeginInitializationPoint>();
// PoolHybridEntitySystem is created in this group, so what was given up during one frame is dealt
// with near the start of the next.
GROUP(DestroyGroup)                             .In<InitGroup>().First().After<CopyTransformToSceneObjectSystem>();
GROUP(DummyGroup)                               .In<InitGroup>();
GROUP(LateInitGroup)                        .In<InitializationPhase>().Last().Before<EndInitializationPoint>();
GROUP(MainThreadInitGroup)                      .In<LateInitGroup>();
GROUP(SpawnerGroup)                             .In<LateInitGroup>();
// LateInitGroup asks for Last too; EndInitializationPoint, which stands between them, settles
// which comes first.
GROUP(BeforeObjectPhysicsFixedStepGroup)    .In<InitializationPhase>().Last().After<EndInitializationPoint>();

GROUP(BeginSimulationGroup)                 .In<SimulationPhase>().First().Before<BeginSimulationPoint>();
GROUP(SceneSyncGroup)                           .In<BeginSimulationGroup>().First();
GROUP(StructuralSystemGroup)                    .In<BeginSimulationGroup>();
GROUP(StructuralInitGroup)                          .In<StructuralSystemGroup>().First();
GROUP(TrafficProcessNodeGroup)                      .In<StructuralSystemGroup>();
GROUP(MainThreadEventGroup)                         .In<StructuralSystemGroup>().After<TrafficProcessNodeGroup>();
// Three groups here ask for Last. The After() of the next two makes the order playback,
// TrafficAreaSimulationGroup, CleanupGroup.
GROUP(MainThreadEventPlaybackGroup)                 .In<StructuralSystemGroup>().Last();
GROUP(TrafficAreaSimulationGroup)                   .In<StructuralSystemGroup>().Last().After<MainThreadEventPlaybackGroup>();
GROUP(CleanupGroup)                                 .In<StructuralSystemGroup>().Last().After<TrafficAreaSimulationGroup>();

// First like BeginSimulationGroup, but on the other side of BeginSimulationPoint.
GROUP(EarlySimulationGroup)                 .In<SimulationPhase>().First().After<BeginSimulationPoint>().Before<FixedStepPhase>();
GROUP(PreEarlyJobGroup)                         .In<EarlySimulationGroup>().First();
GROUP(CullSimulationGroup)                          .In<PreEarlyJobGroup>().First().After<CopyTransformFromSceneObjectSystem>();
GROUP(EarlyEventGroup)                              .In<PreEarlyJobGroup>().First().After<CullSimulationGroup>();
// Asks for neither end, so it follows the two First groups above and still precedes all of
// EarlyJobGroup.
GROUP(HashMapGroup)                                 .In<PreEarlyJobGroup>();
GROUP(EarlyJobGroup)                            .In<EarlySimulationGroup>().After<PreEarlyJobGroup>();
GROUP(NavSimulationGroup)                           .In<EarlyJobGroup>();

GROUP(FixedStepGroup)                       .In<FixedStepPhase>().Before<PhysicsSimGroup>();
GROUP(PedestrianFixedSimulationGroup)           .In<FixedStepGroup>();
GROUP(TrafficFixedUpdateGroup)                  .In<FixedStepGroup>();
GROUP(PhysicsSimGroup)                      .In<FixedStepPhase>().Before<PhysicsPhase>();
// Inside PhysicsPhase itself, not in PhysicsSimGroup above: after the physics is initialized and
// before it is simulated.
GROUP(RaycastGroup)                             .In<PhysicsPhase>().After<PhysicsInitializationPhase>().Before<PhysicsSimulationPhase>();
GROUP(PhysicsTriggerGroup)                  .In<FixedStepPhase>().After<PhysicsPhase>();

GROUP(BeforeTransformGroup)                 .In<SimulationPhase>().Before<TransformPhase>();
// Runs after this frame's transforms and fixed step, so what it moves does not pass TransformPhase
// until the next frame.
GROUP(SimulationGroup)                      .In<SimulationPhase>().After<TransformPhase, FixedStepPhase>();
GROUP(TrafficSimulationGroup)                   .In<SimulationGroup>();
GROUP(TrafficInputGroup)                        .In<SimulationGroup>();
GROUP(CarSimulationGroup)                       .In<SimulationGroup>();

GROUP(LateSimulationGroup)                  .In<LateSimulationPhase>();
GROUP(TrafficLateSimulationGroup)               .In<LateSimulationGroup>();
GROUP(LateEventGroup)                           .In<LateSimulationGroup>().Last();

GROUP(BeginPresentationGroup)               .In<PresentationPhase>().First().Before<BeginPresentationPoint>();
// clang-format on

}  // namespace city
