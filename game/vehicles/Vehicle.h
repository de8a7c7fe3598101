#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// Whatever somebody drives or flies: the controller of a car, and the controls of an aeroplane. Its seats say who does.
//
// One machine simulates a vehicle: the client that drove it last, or drives towards it now that it is empty, or the server when
// that is a bot or nobody. Everywhere else it is a copy.
class Vehicle : public NetworkComponent {
public:
    bool canDrive = false;              // the local player is at the controls
    SyncVar<bool> isControlledByCarAi;  // a bot is

    // What the mouse and the right stick do for whoever is in it. A view that is kept aside doesn't come back by itself.
    enum class View : uint8_t { LooksRound, IsKeptAside, Steers };
    virtual View ViewByHand() const { return View::LooksRound; }

    // Of any object with a NetworkTransform.
    static bool IsSimulatedHere(const SceneObject& vehicle);
    static Vec3 VelocityOf(const SceneObject& vehicle);  // m/s, on every peer
    static float SpeedOf(const SceneObject& vehicle);    // km/h
    static float HeightOf(const SceneObject& vehicle);   // metres above the ground, or the roof, below it
};

}  // namespace game
