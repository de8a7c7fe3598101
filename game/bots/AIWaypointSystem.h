#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <vector>

namespace game {

// A trigger that sends the bots who come through it on, each to one of the next waypoints.
class AIWaypointSystem final : public Component {
public:
    std::vector<Ref<SceneObject>> nextWaypoints;
    bool isCarWaypoint = true;  // else for those on foot

    void OnTriggerEnter(Collider& other) override;
};

}  // namespace game
