/*
 * The tags hold the state of each member on his way into the car. NpcShouldEnterCarTag puts him
 * into `walking_`, NpcEnterCarTag moves him on to `waiting_`, and `called_` finds him with either.
 * The system is disabled from its creation until Initialize gives it the tracker.
 */
#pragma once

#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Seats.h"
#include "city/npc/Steering.h"
#include "city/player/Components.h"
#include "city/player/PlayerActor.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Components.h"

namespace city {

// Walks the band to the car that the player has got into, and seats it. Those for whom there is no seat follow on foot.
class MobEnterCarSystem : public System {
public:
    void Initialize(PlayerActorTracker& playerTargetHandler);
    void OnCreate() override { Enabled = false; }
    void OnUpdate() override;

private:
    void Walk(CommandBuffer& commands, Entity car);
    void Seat(ICarSlots& seats);
    void SetFree();

    Query<On<PlayerTag>, const LocalToWorld> players_;
    Query<Present<PlayerMobNpcComponent>, Any<NpcShouldEnterCarTag, NpcEnterCarTag>> called_{Required};
    // While UpdateNavTargetTag is on, a member is left out here and gets no new input from Walk.
    Query<const LocalToWorld, const CircleColliderComponent, InputComponent, NavAgentComponent, const NavAgentSteeringComponent,
          const HeadwayComponent, NavWaypointElement, On<NpcShouldEnterCarTag, AliveTag, PlayerMobNpcComponent>,
          NotOn<UpdateNavTargetTag>, Absent<NpcEnterCarTag>, Absent<NpcCustomDestinationComponent>>
        walking_;
    Query<On<NpcEnterCarTag, PlayerMobNpcComponent, SceneObjectLink>> waiting_;
    Singleton<CarHashMap> cars_;
    Setting<NavAgentConfigReference> config_;
    // May be empty, so OnUpdate checks it before use.
    Ref<PlayerActorTracker> playerTargetHandler_;
};

}  // namespace city
