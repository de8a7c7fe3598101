#pragma once

#include "city/core/Trackers.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/scene/SceneObject.h"

namespace city {

class PlayerSession;

// A player who begins to shoot sets off the chase. And people run away from whoever shoots or shows a weapon, also from a car,
// where the settings let them.
struct PlayerScaryTriggerSystem : System {
    Query<On<PlayerTag>> players_{Required};

    PlayerScaryTriggerSystem() { Enabled = false; }
    void Initialize(PlayerSession& playerSession, bool peopleFlee);
    void OnUpdate() override;
    void OnStopRunning() override { CalmDown(); }

private:
    void Frighten(const Vec3& position, float radius);
    void CalmDown();

    Ref<PlayerSession> playerSession_;
    Entity danger_;
    bool peopleFlee_ = false;
    double shotScaresUntil_ = 0;
    bool isShooting_ = false;
};

}  // namespace city
