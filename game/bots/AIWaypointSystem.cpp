#include "game/bots/AIWaypointSystem.h"

#include "engine/base/Random.h"
#include "engine/net/Network.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "game/bots/PlayerAI.h"
#include "game/world/Instance.h"

namespace game {

COMPONENT(AIWaypointSystem) {
    field("nextWaypoints", &AIWaypointSystem::nextWaypoints);
    field("isCarWaypoint", &AIWaypointSystem::isCarWaypoint).Help("For cars that bots drive; else for bots on foot");
}

void AIWaypointSystem::OnTriggerEnter(Collider& other) {
    WaypointFollower* driver = other.Owner().Get<WaypointFollower>();
    PlayerAI* walker = other.Owner().Get<PlayerAI>();
    if (!NetworkServer::IsActive() || nextWaypoints.empty() || !(isCarWaypoint ? driver != nullptr : walker != nullptr)) return;
    SceneObject& next = *nextWaypoints[SharedRandom().NextInt(0, static_cast<int>(nextWaypoints.size()))];
    if (isCarWaypoint) driver->StartAt(next);
    else walker->SetWaypoint(next);
}

}  // namespace game
