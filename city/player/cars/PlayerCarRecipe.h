#pragma once

#include "city/traffic/TrafficSpawnUtils.h"

namespace city {

// The player's cars are those of the traffic, with seats and another driver. So nothing about a model is said twice.
struct PlayerCarPresets {
    TrafficCarPoolPreset& Cars;          // whose entities drive
    TrafficCarPoolPreset& DrivingHulls;  // the same entities, for the hybrid world
};
// A model without seats, or that one of the two lacks, is no car for the player. The other one drives in no traffic.
PlayerCarPresets MakePlayerCars(TrafficCarPoolPreset& traffic, TrafficCarPoolPreset& drivingTraffic, const SceneObject* other);

}  // namespace city
