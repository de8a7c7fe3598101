/*
 * Declares the groups as bare names, which is enough to pass them as template arguments when a
 * system is placed in a group or a whole group is switched. The order of these lines has no
 * effect.
 */
#pragma once

#include "city/City.h"
#include "engine/entities/Phases.h"

// The groups of the city's frame. Groups.cpp says when each runs.
namespace city {

struct InitGroup;
struct DestroyGroup;
struct DummyGroup;
struct LateInitGroup;
struct MainThreadInitGroup;
struct SpawnerGroup;
// The one group here whose step CoreSimulationSystemsInitializer sets; TrafficInitializer switches
// it off, with SceneSyncGroup, in a Pellow world.
struct BeforeObjectPhysicsFixedStepGroup;

struct BeginSimulationGroup;
struct SceneSyncGroup;
struct StructuralSystemGroup;
struct StructuralInitGroup;
struct TrafficProcessNodeGroup;
struct MainThreadEventGroup;
struct MainThreadEventPlaybackGroup;
struct TrafficAreaSimulationGroup;
struct CleanupGroup;

struct EarlySimulationGroup;
struct PreEarlyJobGroup;
struct CullSimulationGroup;
struct EarlyEventGroup;
struct HashMapGroup;
struct EarlyJobGroup;
struct NavSimulationGroup;

struct FixedStepGroup;
struct PedestrianFixedSimulationGroup;
struct TrafficFixedUpdateGroup;
struct PhysicsSimGroup;
struct RaycastGroup;
struct PhysicsTriggerGroup;

struct BeforeTransformGroup;
struct SimulationGroup;
struct TrafficSimulationGroup;
struct TrafficInputGroup;
struct CarSimulationGroup;

struct LateSimulationGroup;
struct TrafficLateSimulationGroup;
struct LateEventGroup;

struct BeginPresentationGroup;

}  // namespace city
