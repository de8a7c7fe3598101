#pragma once

#include "engine/input/Input.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/RigidBody.h"
#include "game/combat/Health.h"
#include "game/vehicles/CarController.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleHealth.h"
#include "game/vehicles/VehicleSync.h"
#include "tests/game/world/TestWorld.h"

namespace game {

// These ask the current peer.
inline VehicleSync& Car(size_t number = 0) {
    std::vector<VehicleSync*> cars = (*NetPlayer::onlinePlayers).begin()->second->Place()->FindAll<VehicleSync>();
    std::ranges::sort(cars, {}, &VehicleSync::NetId);
    return *cars.at(number);
}
inline CarController& Controls(size_t number = 0) { return *Car(number).Owner().Get<CarController>(); }
inline PlayerInteraction& Person(int id) { return *PlayerNumber(id).Owner().Get<PlayerInteraction>(); }
inline Health& HealthOf(int id) { return *PlayerNumber(id).Owner().Get<Health>(); }
inline std::string DriverOf(size_t number = 0) {
    const PlayerInteraction* driver = Car(number).Driver();
    return driver ? *driver->Owner().Get<NetPlayer>()->username : "";
}
inline float BesideCar(int id, size_t number = 0) {
    return Distance(PlayerNumber(id).Owner().Position(), Car(number).Owner().Position());
}

// On the server: puts a player at the door of a seat, facing it.
inline void PutAtDoor(int id, int32_t seatID = 0, size_t number = 0) {
    const SceneObject& door = *Car(number).seats.at(seatID).EnterPoint;
    const Vec3 way = Flat(Car(number).seats.at(seatID).SeatPoint->Position() - door.Position());
    PlayerNumber(id).Owner().Get<NetworkTransform>()->Teleport(door.Position(), LookRotation(way));
}
// On a client.
inline void AskFor(int32_t seatID = 0, size_t number = 0) {
    Person(Me().id).Send<&PlayerInteraction::CmdRequestEntering>(&Car(number), seatID);
}

inline constexpr float Track = 1400;  // metres from the city's middle, behind the woods around it

// A street without end, far from the city, on which the server puts a car.
inline void PutOnTrack(size_t number = 0) {
    const Vec3 place = Car(number).Place()->Origin() + Vec3(0, 0, Track);
    Car(number).Owner().Get<NetworkTransform>()->Teleport(place, Identity);
}

}  // namespace game
