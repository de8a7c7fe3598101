#pragma once

#include "city/npc/NpcEntityFactories.h"

#include <vector>

namespace city {

class CityBuilder;

// Police on foot that go for the player and the band as soon as the scene has started. They put their weapons away while there
// is nobody to fight.
class PoliceSquad : public Component {
public:
    std::string officerId = "PoliceMan";
    int officers = 10;
    float distance = 25, farthest = 55;  // metres from the player, all around: they come one after the other

    void Construct(PoliceNpcFactory* policeNpcFactory) { policeNpcFactory_ = policeNpcFactory; }
    void FindSpots(CityBuilder& city, const Vec3& player);  // on the pavements

    void OnStart() override;
    void OnFrame() override;

private:
    void Attack();

    std::vector<RigidTransform> spots_;
    std::vector<Ref<EnemyNpcBehaviourEntity>> squad_;
    Ref<PoliceNpcFactory> policeNpcFactory_;
};

}  // namespace city
