#pragma once

#include "city/traffic/TrafficSpawnUtils.h"

namespace city {

// The player's cars are those of the traffic, with seats and another driver. So nothing about a model is said twice.
struct PlayerCarPresets {
    TrafficCarPoolPreset& Cars;          // whose entities drive
    TrafficCarPoolPreset& DrivingHulls;  // the same entities, for the hybrid world
};
// A car that drives in no traffic. The player's looks like that of the police before it.
struct TakenPoliceCar {
    const SceneObject& Model;
    const SceneObject& Before;
};
// A model without seats, or that one of the two lacks, is no car for the player.
PlayerCarPresets MakePlayerCars(TrafficCarPoolPreset& traffic, TrafficCarPoolPreset& drivingTraffic,
                                const std::optional<TakenPoliceCar>& taken);

}  // namespace city
