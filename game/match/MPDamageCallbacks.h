#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "game/character/Damage.h"

#include <vector>

namespace game {

class MPPlayer;

// Tells everybody what the master client decides about health: a match scene has one, with a RoomView. It hears the global
// events that an MPHealth raises there.
class MPDamageCallbacks : public Component {
public:
    bool syncPropHealth = false;  // also that of things; their death is always told

    // From the master client.
    void ReceiveObjectHealth(int32_t viewId, float health, const RoomMessage& message);
    void ReceiveObjectKill(int32_t viewId, const Vec3& position, const Vec3& force, int32_t attackerViewId,
                           const RoomMessage& message);
    void ReceiveObjectRespawn(int32_t viewId, const Vec3& position, const Quat& rotation, const RoomMessage& message);

    void OnEnable() override;
    void OnDisable() override;

protected:
    virtual void TransmitDamage(SceneObject& target, const DamageData& damage);
    virtual void TransmitHeal(SceneObject& target);
    virtual void TransmitKill(SceneObject& target, const Vec3& position, const Vec3& force, SceneObject* attacker);
    virtual void TransmitRespawn(SceneObject& target, const Vec3& position, const Quat& rotation, bool transformChange);

private:
    void TransmitHealth(SceneObject& target);
};

// Of a scored mode: it also counts the deaths of players, once each until the victim is back. The master client then raises
// "ReportMPKill" (attacker, weapon, victim), all std::string. A weapon is called by its object's name, or "FUBAR" when there
// was none. Who died by itself is its own attacker.
class MPDMDamageCallbacks final : public MPDamageCallbacks {
public:
    int32_t scorePerFrag = 10;  // of an enemy, besides the attacker's "BonusScore"
    int32_t scorePerDeath = -10;
    int32_t scorePerTeamKill = -10;

protected:
    void TransmitDamage(SceneObject& target, const DamageData& damage) override;

private:
    void CountDeath(MPPlayer& attacker, MPPlayer& victim, const SceneObject* weapon);

    std::vector<Ref<MPPlayer>> counted_;  // who lie dead, and have been counted
};

}  // namespace game
