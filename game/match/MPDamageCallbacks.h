#pragma once

#include "engine/relay/RoomClient.h"
#include "engine/scene/SceneObject.h"
#include "game/character/Damage.h"

namespace game {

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

}  // namespace game
