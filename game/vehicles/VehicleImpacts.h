#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/net/NetworkComponent.h"
#include "game/combat/Target.h"

namespace engine {
struct QueryBox;
}

namespace game {

class Health;
class NetPlayer;

// What a vehicle runs into. The machine that simulates it finds out, and the server decides what follows. People don't stop a
// vehicle: they are found just before its bumper, and at 11 km/h or more they die.
class VehicleImpacts : public NetworkComponent {
public:
    game::AttackType AttackType = AttackType::Car;
    int32_t reward = 20;                      // the driver's experience for each run-over
    Ref<SceneObject> hitEffect, bloodEffect;  // templates

    void CmdSetCrashDemage(int32_t demage);
    void CmdSetPlayerDemage(Health* victim);
    void CmdCountPasserBy();  // the driver has run over one whom only he sees

    void OnCreate() override;
    void OnStep() override;
    void OnFrame() override;
    void OnContactEnter(const Contact& contact) override;

protected:
    // Of a crash with anything but a person. What it scrapes along costs nothing.
    virtual int32_t HarmOf(const Contact& contact) const;

private:
    bool CouldCrash(int32_t demage) const;
    bool IsFastEnoughToKill() const;
    bool CouldRunOver(const Health& victim) const;
    void RunOver(Health& victim);
    NetPlayer* DrivingPlayer() const;
    void RunOverBystanders(const engine::QueryBox& swept);
    void KnockOverPosts(const engine::QueryBox& swept);

    std::vector<Ref<Health>> struck_;                           // in the last step
    engine::RateLimit passersBy_{{.Tries = 5, .Seconds = 10}};  // that count: the server can't see them
    float recentSpeed_ = 0;  // km/h; on the server, so that a driver may brake until it has heard of it
};

}  // namespace game
