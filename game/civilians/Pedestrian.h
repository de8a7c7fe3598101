#pragma once

#include "engine/scene/Component.h"
#include "game/civilians/Traits.h"
#include "game/combat/Bystander.h"

namespace game {

class PedestrianGroup;
class PrejudiceSettings;

// Who a civilian is. Each player sees civilians of his own: nothing of them is sent.
class Pedestrian final : public Component, public PedestrianTraits, public Bystander {
public:
    int health = 100;
    HealthStatus currenHealthStatus = HealthStatus::Alive;
    Ref<PrejudiceSettings> prejudice;
    GroupControlType myGroupControlType = GroupControlType::Follower;
    float confidenceLevel = 0, aggressionLevel = 0;  // whole numbers up to 99
    float distanceToPlayer = INFINITY;               // on the ground, to the nearest one, when it was last measured
    bool isVisible = false;                          // a player is near enough to see what it does

    bool IsAlive() const override { return currenHealthStatus == HealthStatus::Alive && health > 0; }
    void Suffer(int32_t damage) override;
    void LoseHealth(int32_t damage);  // by a blow, which frightens nobody
    bool IsLeader() const { return myGroupControlType == GroupControlType::Leader; }
    PedestrianGroup* Group() const;
    game::Temperament Temperament() const;

    void OnCreate() override;
};

game::Temperament TemperamentOf(float aggression, float confidence);
// The state of the animator that shows how somebody walks.
const char* WalkingStyleOf(const PedestrianTraits& who);

}  // namespace game
