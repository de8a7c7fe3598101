#pragma once

#include "city/vehicles/Configs.h"

namespace engine {
class CommandBuffer;
class EntityManager;
}  // namespace engine

// What every change of driver needs. These only add tags and queue sounds; the engine's systems do the rest.
namespace city::InteractCarUtils {

// Where a door is heard, and as that of which model.
struct Door {
    const CarSharedConfig* Sounds;  // null: the world has none
    const SoundEventQueue& Queue;
    int CarModel;
    Vec3 Position;
};
struct Entering {
    bool InViewOfCamera = false;  // else nothing is heard, and the engine runs at once
    bool Ignite = false;
};

void EnterCar(CommandBuffer& commands, Entity car, const Door& door, Entering how);
// For a car whose engine may be running: that is started anew only while it is being stopped.
void EnterCar(CommandBuffer& commands, const EntityManager& entities, Entity car, const Door& door, Entering how);
void ExitCar(const Door& door);

void StopEngine(CommandBuffer& commands, Entity car, bool removeDriverAfter);
void StopEngine(EntityManager& entities, Entity car, bool removeDriverAfter);

}  // namespace city::InteractCarUtils
