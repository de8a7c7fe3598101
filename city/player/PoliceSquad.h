#pragma once

#include "city/npc/NpcEntityFactories.h"

#include <vector>

namespace city {

class CityBuilder;
class GeneralSettingDataSimulation;

// Police on foot that go for the player and the band once the scene has started, one after the other. They put their weapons
// away while there is nobody to fight.
class PoliceSquad : public Component {
public:
    std::string officerId = "PoliceMan";
    int officers = 10;
    float distance = 25, farthest = 55;  // metres from the player, all around
    float secondsBetween = 1;            // until the next one sets out

    // Where the settings let nobody shoot, they stay away.
    void Construct(PoliceNpcFactory* policeNpcFactory, const GeneralSettingDataSimulation& settings);
    void FindSpots(CityBuilder& city, const Vec3& player);  // on the pavements
    int Standing() const;                                   // of those who came
    const SceneObject* Nearest(const Vec3& from) const;     // of those who stand; null: there is none
    bool HasCome() const { return hasCome_; }

    void OnStart() override;
    void OnFrame() override;

private:
    void Attack();

    std::vector<RigidTransform> spots_;
    struct Officer {
        Ref<EnemyNpcBehaviourEntity> Who;
        double SetsOut;
    };
    std::vector<Officer> squad_;
    bool hasCome_ = false;
    Ref<PoliceNpcFactory> policeNpcFactory_;
};

}  // namespace city
