#pragma once

#include "city/pedestrians/Configs.h"
#include "engine/entities/CommandBuffer.h"

// Who is touched by a car would stand for good. So they stop, turn away from it, take a few steps, and then walk on to where
// they wanted to go.
namespace city::AntistuckUtils {

void ActivateAntistuck(CommandBuffer& commands, Entity pedestrian);
// Where the settings allow no detour, the pedestrian turns back instead.
void ActivateAntistuck(CommandBuffer& commands, Entity pedestrian, const AntistuckConfig& config,
                       DestinationComponent& destination);
// Takes away all that it carries during the detour.
void RemoveAntistuck(CommandBuffer& commands, Entity pedestrian);

}  // namespace city::AntistuckUtils
