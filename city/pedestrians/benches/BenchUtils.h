#pragma once

#include "city/pedestrians/Components.h"
#include "engine/entities/EntityManager.h"

#include <optional>

// The seats of a bench, and what links somebody to theirs.
namespace city {

enum class SitState : int32_t {
    MovingToEnter,  // on the way from the bench's node to the point before the seat
    SittingIn,      // it steps to the seat, and turns its back to it
    Sitting,        // it sits down, and stays
    SittingOut,     // it gets up, and steps away
    IdleAfterAchievedExit,
};

// Whoever has it holds a seat. It outlives the pedestrian, so that the seat is given back.
struct SeatSlotLinkedComponent : CleanUp {
    city::SitState SitState = SitState::MovingToEnter;
    bool AchievedTarget = false;    // the steps of SittingIn or SittingOut are done
    float DeactivateTimestamp = 0;  // it sits, or stands at the exit, until then
    Entity SeatEntity;              // the bench
    Vec3 SeatPosition{0, 0, 0};
    Quat SeatRotation = Identity;
    Vec3 EnterSeatPosition{0, 0, 0};
};

namespace BenchUtils {

// Takes the free seat with the lowest number, and one of the node's places. None when the bench is full, or no bench.
std::optional<int> EnterAnySeat(EntityManager& entities, Entity bench, Entity pedestrian);
// Gives them back. False when it had no seat there.
bool GetOut(EntityManager& entities, Entity bench, Entity pedestrian);

Vec3 GetSeatPosition(int seat, const NodeSeatSettingsComponent& bench);  // SeatHeight above the bench's place
Vec3 GetEnterPosition(int seat, const NodeSeatSettingsComponent& bench);

}  // namespace BenchUtils

}  // namespace city
