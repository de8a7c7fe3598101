#pragma once

// The phases that every game world runs in a frame. Systems and groups take their places among them by name:
//
//     InitializationPhase
//         BeginInitializationPoint (first), EndInitializationPoint (last)
//     SimulationPhase
//         BeginSimulationPoint (first)
//         FixedStepPhase (first): 0 to n times a frame, with the time of the step
//             PhysicsPhase
//                 PhysicsInitializationPhase: builds the physics world
//                 PhysicsSimulationPhase: moves the bodies
//         TransformPhase: places in the world, from places in the parent
//         LateSimulationPhase (last)
//         EndSimulationPoint (last)
//     PresentationPhase
//         BeginPresentationPoint (first)
//
// At a point, the command buffers that were taken for it take effect.
namespace engine {

struct InitializationPhase;
struct BeginInitializationPoint;
struct EndInitializationPoint;

struct SimulationPhase;
struct BeginSimulationPoint;
struct FixedStepPhase;
struct PhysicsPhase;
struct PhysicsInitializationPhase;
struct PhysicsSimulationPhase;
struct TransformPhase;
struct LateSimulationPhase;
struct EndSimulationPoint;

struct PresentationPhase;
struct BeginPresentationPoint;

}  // namespace engine
