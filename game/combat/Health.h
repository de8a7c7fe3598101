#pragma once

#include "engine/base/Peer.h"
#include "engine/people/Fallen.h"
#include "engine/scene/Event.h"
#include "engine/scene/Tween.h"
#include "game/combat/Target.h"

namespace game {

class HealthBar;

// The health of a character. Who dies falls down and leaves money behind; a player gets up on a free spawn point 7.3 s later, a
// bot lies there for half a minute. Meanwhile nothing can hurt them.
class Health final : public Target {
public:
    static constexpr int32_t maxHealth = 100;

    static inline PerPeer<Ref<Health>> localPlayer;
    // On clients: somebody has died. The names are the players' own texts.
    static inline PerPeer<Event<const std::string& /*killer*/, const std::string& /*killed*/, AttackType>> OnDeathConfirmed;

    SyncVar<int32_t> currentHealth = maxHealth;
    SyncVar<bool> isDeath;
    SyncVar<bool> waitingForFallDamage;  // it has left an aeroplane in the air
    SyncVar<Throw> fall;                 // the last one

    // On every peer that has the character. Whoever lives through it is hurt.
    Event<> OnHurt, OnDied, OnRespawned;

    Ref<HealthBar> healthbar;  // the local player's is destroyed
    Ref<SceneObject> deathCanvasPrefab, droppedMoneyPrefab, parachute;
    bool isFallingFromCar = false, isFallingFromAircraft = false;

    void TakeDamage(int32_t amount, AttackType kind, const std::string& attacker) override;
    bool BelongsTo(const std::string& username) const override;
    bool CanBeHarmed() const override { return !isDeath; }
    bool CanBeShot() const override;  // not on building ground, where nobody can shoot back

    void WouldFall(const Throw& how) override { nextFall_ = how; }
    // On the peer that simulates a deadly car, before the server has heard of it: else he would fall only when that is past
    // him.
    void FallAtOnce(const Throw& how);

    static constexpr int32_t Car = 1, Aircraft = 2;
    // For whoever leaves a fast vehicle, of one of these types. The server obeys only right after the ride.
    void FallFromVehicle(int32_t vehicleType) { Send<&Health::CmdFallFromVehicle>(vehicleType); }
    // On the server, which waits for no client to say that it falls: the ground hurts whoever has left an aeroplane in the air.
    void ExpectFall(int32_t vehicleType, const Vec3& velocity);
    void ReleaseParachute();
    bool IsLimp() const;

    void CmdFallFromVehicle(int32_t vehicleType);
    void CmdReleaseParachute(const Vec3& position, const Quat& rotation);
    void RpcFallingDown();
    void RpcNPCDie();
    void RpcShowDeathScreen(const std::string& attackerName);
    void RpcDeathConfirmation(const std::string& killerName, AttackType attackType);
    void RpcLeaveBody();
    void RpcRespawn();
    void RpcReleaseParachute();
    void RpcFallFromVehicle(int32_t vehicleType);
    void CmdGetUp(const Vec3& way);  // where its body has come to lie
    void RpcGetUp() { StandUp(); }
    void TargetHurtBy(const std::string& attackerName);

    void OnStartLocalPlayer() override;
    void OnStart() override;
    void OnFrame() override;

private:
    friend void DescribeNetwork(engine::NetworkList<Health>&);
    void OnChangeHealth(int32_t old, int32_t now);
    void Die(AttackType kind, const std::string& attacker);
    void Respawn();
    void SetFallen(bool hasFallen);
    void ShowFall();
    void Fall(int32_t vehicleType);
    void GetUp(const Vec3& way);
    void StandUp();
    void SetLimp(bool isLimp);
    void LeaveBodyEverywhere();
    void LeaveBody();

    bool hasFallen_ = false;
    bool isThrown_ = false;
    std::optional<Throw> nextFall_;  // the server's
    Vec3 rideVelocity_{0, 0, 0};     // the server's
    Tween getsUp_;
    double lastRide_ = -1000;  // on the server: when it last sat in a vehicle
};

}  // namespace game
