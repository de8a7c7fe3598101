#pragma once

#include "engine/hosting/RateLimit.h"
#include "engine/net/NetworkComponent.h"
#include "game/combat/Target.h"

namespace engine {
struct QueryBox;
struct Throw;
}  // namespace engine

namespace game {

class Health;
class NetPlayer;

// What a vehicle runs into. The machine that simulates it finds out, and the server decides what follows. People don't stop a
// vehicle: they are found just before its bumper, and the faster it goes towards them, the more that costs.
class VehicleImpacts : public NetworkComponent {
public:
    game::AttackType AttackType = AttackType::Car;
    int32_t reward = 20;                                   // the driver's experience for each run-over
    Ref<SceneObject> hitEffect, bloodEffect, hedgeEffect;  // templates

    void CmdSetCrashDemage(int32_t demage);
    void CmdSetPlayerDemage(int32_t demage, Health* victim);
    void CmdCountPasserBy();  // the driver has run over one whom only he sees

    // Of somebody whom it meets at that speed, in km/h: nothing below 11, and all his health from 30 on.
    static int32_t HarmOfPeopleAt(float speed);

    void OnCreate() override;
    void OnStep() override;
    void OnFrame() override;
    void OnContactEnter(const Contact& contact) override;
    void OnContactStay(const Contact& contact) override;

protected:
    // Of a crash with anything but a person. What it scrapes along costs nothing.
    virtual int32_t HarmOf(const Contact& contact) const;

private:
    void ShowCrash(const Vec3& point, const Vec3& blow) const;  // m/s, away from what was hit
    bool CouldCrash(int32_t demage) const;
    bool IsFastEnoughToHurt() const;
    bool CouldRunOver(const Health& victim) const;
    void RunOver(Health& victim, int32_t harm);
    NetPlayer* DrivingPlayer() const;
    float SpeedTowards(const SceneObject& person) const;  // km/h
    engine::Throw FlightOf(const SceneObject& person) const;
    int32_t HarmOfTouching(SceneObject& person);
    void RunOverPlayers(const engine::QueryBox& swept);
    void RunOverBystanders(const engine::QueryBox& swept);
    void KnockOverPosts(const engine::QueryBox& swept);
    void BreakThroughHedges(const engine::QueryBox& swept);
    void ShoveLocalPlayer(const engine::QueryBox& swept) const;

    std::vector<Ref<SceneObject>> struck_, touched_;            // people, in the last step and in this one
    engine::RateLimit passersBy_{{.Tries = 5, .Seconds = 10}};  // that count: the server can't see them
    float recentSpeed_ = 0;  // km/h; on the server, so that a driver may brake until it has heard of it
};

}  // namespace game
