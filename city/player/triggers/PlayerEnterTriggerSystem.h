#pragma once

#include "city/npc/Components.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/physics/Components.h"

namespace city {

struct IPlayerEntityTriggerProccesor;

// Tells, after each step of physics, which triggers the player's body has entered and left.
struct PlayerEnterTriggerSystem : System {
    Query<const StatefulTriggerEvent, On<PlayerPhysicsShapeComponent>> players_;
    Query<const InputComponent, On<PlayerPhysicsShapeComponent>> walkers_;

    PlayerEnterTriggerSystem() { Enabled = false; }
    void Initialize(IPlayerEntityTriggerProccesor& processor);
    void OnUpdate() override;

private:
    IPlayerEntityTriggerProccesor* processor_ = nullptr;
    Entity visitor_, visited_;  // who came into which trigger last
};

}  // namespace city
