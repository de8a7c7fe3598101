#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/Game.h"
#include "game/fright/Flight.h"

namespace engine {
class NavMeshSurface;
}

namespace game {

class VehicleSync;

// Makes a character a bot, which the server leads: it walks from waypoint to waypoint, or drives a car, and fears weapons. All
// peers choose its pose by five flags. On players it is off.
//
//     bot.SetAsBot();
//     bot.SetWaypoint(fountain);
class PlayerAI final : public NetworkComponent {
public:
    SyncVar<bool> isStopped = true;
    SyncVar<bool> isSetAsAi;
    SyncVar<bool> HasHandsUp;
    SyncVar<bool> isfearful;         // it runs
    SyncVar<bool> isfearfulWalking;  // somebody near it is armed

    float weaponCheckSphere = 5;  // metres in which it sees weapons

    // On the server, once it is spawned and its NetPlayer knows the instance.
    void SetAsBot();
    void SetWaypoint(SceneObject& waypoint);  // unless it has a car, or a place to hide, in mind
    void GetInTheVehicle(VehicleSync& vehicle);

    const SceneObject* Destination() const { return target_.Get(); }

    void OnStart() override;
    void OnFrame() override;

private:
    bool IsRiding() const;
    void LookForWeapons();
    void RaiseHands(const SceneObject& threat);
    void Scare();
    void Flee();
    void CalmDown();
    void Ride();
    void Walk();
    std::optional<Vec3> WayOut();
    void Arrive();
    void Face(const SceneObject& threat);
    void ShowMood();

    Ref<NavMeshSurface> ground_;
    Ref<SceneObject> target_;
    Ref<const SceneObject> threat_;
    Flight flight_;
    std::optional<Vec3> wayOut_;  // while it flees on foot
    Ref<VehicleSync> vehicle_;    // that it drives, or is on its way to
    bool hides_ = false;          // it has lost its car, and stays where it is going
    bool wasRiding_ = false, wantsOut_ = false;
    double handsDownAt_ = 0, calmAt_ = 0, carelessAt_ = 0, looksAgainAt_ = 0;
    std::string_view mood_;  // shown here
};

}  // namespace game
