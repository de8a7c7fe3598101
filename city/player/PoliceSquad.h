#pragma once

#include "city/npc/NpcEntityFactories.h"

#include <vector>

namespace city {

class CityBuilder;
class GeneralSettingDataSimulation;
class PlayerActorTracker;

// Police on foot that go for the player and the band once the scene has started, one after the other. They put their weapons
// away while there is nobody to fight, and one after the other gives up on a player who gets away. When none is left, the
// player's next shot after a while of peace brings as many again.
class PoliceSquad : public Component {
public:
    static inline PerPeer<Event<>> OnFoundAgain;  // an officer who had lost the player is near again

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
    int ShakenOff() const { return shakenOff_; }               // so many officers, in all fights
    bool IsLastShakenOff() const { return isLastShakenOff_; }  // the last one who left the fight; not shot

    void OnStart() override;
    void OnFrame() override;

private:
    Vec3 WayOfComer(int turn) const;  // from the player to where the next one may set out
    void Attack();
    void ComeAgain();
    void LetGoOfPlayer();

    std::vector<RigidTransform> spots_;
    struct Officer {
        Ref<EnemyNpcBehaviourEntity> Who;
        double SetsOut;
        double WasNearAt;
    };
    std::vector<Officer> squad_;
    bool hasCome_ = false, isLastShakenOff_ = false;
    int shakenOff_ = 0;
    double peaceUntil_ = 0;
    Ref<PoliceNpcFactory> policeNpcFactory_;
    Ref<PlayerActorTracker> player_;
};

}  // namespace city
