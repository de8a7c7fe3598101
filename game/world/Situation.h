#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace game {

// What a player is doing, for all who act differently then. Whoever sets a flag clears it again. Each peer has its own.
class Situation final : public Component {
public:
    bool inCar = false;          // or in any other vehicle
    bool atVehicleDoor = false;  // E opens it, and nothing else
    bool atStand = false;        // or at a machine: E trades there, and nothing else
    bool atThing = false;        // F takes it, and nothing else
    bool inShop = false;
    bool inPropertyArea = false;
    bool usesParachute = false;
    bool isAiming = false;
    bool isPlayingAnimation = false;  // an emote

    // The local player opens what he stands at: with E, or with F where that takes nothing.
    bool WantsToOpen() const;
    bool LeavesRoomToAim() const { return !inCar && !inPropertyArea && !inShop && !isPlayingAnimation; }
};

}  // namespace game
