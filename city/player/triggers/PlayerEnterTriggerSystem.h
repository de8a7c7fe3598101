#pragma once

#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "city/player/triggers/LevelTriggers.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"

namespace city {

// Tells, after each step of physics, which triggers the player has entered and left.
struct PlayerEnterTriggerSystem : System {
    Query<const StatefulTriggerEvent, On<PlayerPhysicsShapeComponent>> players_;
    Query<const LocalToWorld, On<PlayerTag, PlayerNpcComponent, AliveTag>, Absent<StatefulTriggerEvent>>
        objects_;  // without a body here
    Query<const LevelTriggerComponent, const BodyCollider, const LocalToWorld> triggers_;
    Query<const InputComponent, On<PlayerTag>, Absent<CarTag>> walkers_;

    PlayerEnterTriggerSystem() { Enabled = false; }
    void Initialize(IPlayerEntityTriggerProccesor& processor);
    void OnUpdate() override;

private:
    bool IsOnFoot(Entity player) const;
    void Report(const StatefulTriggerEvent& event);
    Entity FindTriggerAt(const Vec3& feet);

    IPlayerEntityTriggerProccesor* processor_ = nullptr;
    Entity visitor_, visited_;  // who is in which trigger
};

}  // namespace city
