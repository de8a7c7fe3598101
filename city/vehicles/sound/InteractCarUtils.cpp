/*
 * Turns getting in, getting out and stopping the engine into tags on the car and sounds at its
 * door. The EnterCar that can read entities settles first whether ignition is needed, then hands
 * over to the one that only writes commands.
 */
#include "city/vehicles/InteractCarUtils.h"

#include "city/vehicles/CarSharedConfigUtils.h"
#include "engine/entities/CommandBuffer.h"

namespace city::InteractCarUtils {

namespace {

void Play(const Door& door, CarSoundType slot) {
    if (door.Sounds) door.Queue.PlayOneShot(CarSharedConfigUtils::GetSoundID(*door.Sounds, door.CarModel, slot), door.Position);
}

// The target is a CommandBuffer, which adds the tags later, or an EntityManager, which adds them
// at once.
template <typename... Tags>
void AddTags(auto& target, Entity car) {
    (target.template Add<Tags>(car), ...);
}

void AddStopTags(auto& target, Entity car, bool removeDriverAfter) {
    // The second tag keeps CarSoundSystem and CarCullSoundSystem2 off the sound while the engine
    // stops.
    AddTags<CarStoppingEngineStartedTag, CarCustomEnginePitchTag>(target, car);
    if (removeDriverAfter) AddTags<CarRemoveDriverAfterStopEngineTag>(target, car);
}

}  // namespace

void EnterCar(CommandBuffer& commands, Entity car, const Door& door, Entering how) {
    // Only a car in view goes through ignition. Any other has its engine running at once.
    if (how.InViewOfCamera && how.Ignite) AddTags<HasDriverTag, CarIgnitionStartedTag, CarCustomEnginePitchTag>(commands, car);
    else AddTags<HasDriverTag, CarEngineStartedTag>(commands, car);
    if (how.InViewOfCamera) Play(door, CarSoundType::EnterCar);
}

void EnterCar(CommandBuffer& commands, const EntityManager& entities, Entity car, const Door& door, Entering how) {
    // A running engine needs no ignition, but one that is just being stopped does.
    if (entities.Has<CarEngineStartedTag>(car) && !entities.Has<CarStoppingEngineStartedTag>(car)) how.Ignite = false;
    CarIgnitionData ignition = entities.Get<CarIgnitionData>(car);
    ignition.IgnitionState = IgnitionState::Default;
    commands.Set(car, ignition);
    EnterCar(commands, car, door, how);
}

void ExitCar(const Door& door) { Play(door, CarSoundType::ExitCar); }

void StopEngine(CommandBuffer& commands, Entity car, bool removeDriverAfter) { AddStopTags(commands, car, removeDriverAfter); }
void StopEngine(EntityManager& entities, Entity car, bool removeDriverAfter) { AddStopTags(entities, car, removeDriverAfter); }

}  // namespace city::InteractCarUtils
