#pragma once

#include "game/combat/Target.h"

namespace game {

// The health of a vehicle. Below 1 it is a wreck, for whoever comes later too: it has exploded, with all who sat in it.
class VehicleHealth final : public Target {
public:
    static constexpr int32_t maxHealth = 100;

    SyncVar<int32_t> currentHealth = maxHealth;
    SyncVar<bool> isOnFire;  // a crash or a bullet has taken the last of its health: it explodes soon

    Ref<SceneObject> VehicleExplosionPrefab, VehicleDestroyedPrefab;
    bool shouldRegenerateHealth = false;
    bool survivesRollingOver = false;  // as aeroplanes do
    float secondsAlone = 0;            // away from where it began, until it is back there; 0: it stays
    float secondsAsWreck = 0;          // until it stands where it began; 0: for good
    Ref<SceneObject> engineDemageLevel1, engineDemageLevel2, engineDemageLevel3;  // smoke
    Ref<SceneObject> fire;                                                        // shown while it burns; may be missing

    Event<> OnDestroyed;  // on every peer
    bool IsWreck() const { return currentHealth < 1; }

    void TakeDamage(int32_t amount, AttackType kind, const std::string& attacker) override;
    bool BelongsTo(const std::string& username) const override;
    bool IsVehicle() const override { return true; }
    bool CanBeHarmed() const override { return !IsWreck(); }

    bool LiesOnRoof() const;  // never true of what survives that
    // There are nine seconds to get out. On its roof a car catches fire, too.
    bool Burns() const { return !IsWreck() && (isOnFire || secondsOnRoof_ > SecondsToCatchFire); }

    // The stage of the smoke, from 1 to 3; none: it stays as it is.
    static std::optional<int> SmokeOf(int32_t health);

    void OnStartServer() override;
    void OnStart() override;
    void OnFrame() override;

private:
    static constexpr float SecondsToCatchFire = 1, SecondsOfFire = 9;

    friend void DescribeNetwork(engine::NetworkList<VehicleHealth>&);
    bool WouldCatchFire(int32_t amount, AttackType kind) const;
    void CatchFire(const std::string& attacker);
    enum class Blast : uint8_t { ItsOwn, PartOfAnother };
    void Explode(const std::string& attacker, Blast blast);
    void Burn(float seconds);
    void Regenerate(float seconds);
    void Renew();
    void ComeBack(float seconds);
    void LeaveWater();
    bool IsPlayerNear() const;
    std::optional<Vec3> FindPlace() const;
    void Show();
    void ShowWreck();
    void Stop() const;
    SceneObject& CopyHere(const SceneObject& prefab) const;

    bool isRegenerating_ = false;
    float secondsToRegenerate_ = 0, secondsLeftAlone_ = 0, secondsOnRoof_ = 0, secondsToExplosion_ = 0;
    double nextLook_ = 0;   // s
    std::string arsonist_;  // who gets the blame for the explosion; empty: it has crashed
    Vec3 firstPlace_{0, 0, 0};
    Quat firstRotation_ = Identity;
    bool hasStarted_ = false, isExploding_ = false, isShownAsWreck_ = false;
    Ref<SceneObject> wreck_;
};

}  // namespace game
