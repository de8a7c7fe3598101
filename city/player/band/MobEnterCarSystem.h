#pragma once

#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "city/player/PlayerActor.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/navigation/Components.h"

namespace city {

// Walks the band to the car that the player has got into, and seats it.
class MobEnterCarSystem : public System {
public:
    void Initialize(PlayerActorTracker& playerTargetHandler);
    void OnCreate() override { Enabled = false; }
    void OnUpdate() override;

private:
    void Walk(CommandBuffer& commands, Entity car);
    void Seat();

    Query<On<PlayerTag>, const LocalToWorld> players_;
    Query<Present<PlayerMobNpcComponent>, Any<NpcShouldEnterCarTag, NpcEnterCarTag>> called_{Required};
    Query<const LocalToWorld, InputComponent, NavAgentComponent, const NavAgentSteeringComponent,
          On<NpcShouldEnterCarTag, AliveTag, PlayerMobNpcComponent>, NotOn<UpdateNavTargetTag>, Absent<NpcEnterCarTag>,
          Absent<NpcCustomDestinationComponent>>
        walking_;
    Query<On<NpcEnterCarTag, PlayerMobNpcComponent, SceneObjectLink>> waiting_;
    Ref<PlayerActorTracker> playerTargetHandler_;
};

}  // namespace city
