#pragma once

#include "city/City.h"
#include "engine/entities/System.h"

namespace city {

using SimpleSystemBase = System;

// A system whose deferred changes take effect at one point of the frame.
template <CommandPoint Point>
struct CommandSystemBase : SimpleSystemBase {
protected:
    // Each call gives a new buffer.
    CommandBuffer& GetCommandBuffer() const { return Commands(Point); }
    ParallelCommands GetParallelCommandBuffer() const { return Commands(Point).Parallel(); }
};

using BeginInitSystemBase = CommandSystemBase<CommandPoint::BeginInitialization>;
using EndInitSystemBase = CommandSystemBase<CommandPoint::EndInitialization>;
using BeginSimulationSystemBase = CommandSystemBase<CommandPoint::BeginSimulation>;
using EndSimulationSystemBase = CommandSystemBase<CommandPoint::EndSimulation>;
using BeginPresentationSystemBase = CommandSystemBase<CommandPoint::BeginPresentation>;

}  // namespace city
