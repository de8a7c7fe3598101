#include "game/match/MPDamageCallbacks.h"

#include "engine/base/Log.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "game/character/EventBus.h"
#include "game/character/Respawner.h"
#include "game/match/MPCharacterHealth.h"
#include "game/match/MPPlayer.h"
#include "game/match/RemoteBody.h"

namespace game {

COMPONENT(MPDamageCallbacks) {
    field("syncPropHealth", &MPDamageCallbacks::syncPropHealth).Help("Others see the health of things, too");
}
ROOM_CALLS(MPDamageCallbacks) {
    calls.Add<&MPDamageCallbacks::ReceiveObjectHealth>();
    calls.Add<&MPDamageCallbacks::ReceiveObjectKill>();
    calls.Add<&MPDamageCallbacks::ReceiveObjectRespawn>();
}

namespace {

constexpr int32_t Nobody = -1;

template <typename T>
T* FindOn(int32_t viewId) {
    const SceneObject* object = RoomView::ObjectOf(viewId);
    return object ? object->Get<T>() : nullptr;
}

}  // namespace

void MPDamageCallbacks::OnEnable() {
    EventBus::Listen(*this, "TransmitDamage", [this](SceneObject* target, const DamageData* damage) {
        if (RoomClient::IsMasterClient()) TransmitDamage(*target, *damage);
    });
    EventBus::Listen(*this, "TransmitHeal", [this](SceneObject* target) {
        if (RoomClient::IsMasterClient()) TransmitHeal(*target);
    });
    EventBus::Listen(*this, "TransmitKill", [this](SceneObject* target, Vec3 position, Vec3 force, SceneObject* attacker) {
        if (RoomClient::IsMasterClient()) TransmitKill(*target, position, force, attacker);
    });
    EventBus::Listen(*this, "TransmitRespawn", [this](SceneObject* target, Vec3 position, Quat rotation, bool transformChange) {
        TransmitRespawn(*target, position, rotation, transformChange);
    });
}

void MPDamageCallbacks::OnDisable() {
    for (const std::string_view event : {"TransmitDamage", "TransmitHeal", "TransmitKill", "TransmitRespawn"})
        EventBus::StopListening(*this, event);
}

// Health

void MPDamageCallbacks::TransmitDamage(SceneObject& target, const DamageData& /*damage*/) { TransmitHealth(target); }

void MPDamageCallbacks::TransmitHeal(SceneObject& target) { TransmitHealth(target); }

void MPDamageCallbacks::TransmitHealth(SceneObject& target) {
    const MPHealth* health = target.Get<MPHealth>();
    const int32_t viewId = RoomView::IdOf(&target);
    if (viewId == 0 || !health || health->HealthValue() <= 0) return;  // a death is told by itself
    if (!syncPropHealth && !target.Get<MPCharacterHealth>()) return;
    Ref(Owner().Get<RoomView>())
        ->Call<&MPDamageCallbacks::ReceiveObjectHealth>(RoomTarget::Others, viewId, health->HealthValue());
}

void MPDamageCallbacks::ReceiveObjectHealth(int32_t viewId, float health, const RoomMessage& message) {
    if (!message.Sender.IsMasterClient()) return;
    const MPHealth* target = FindOn<MPHealth>(viewId);
    if (Attribute* attribute = target ? target->HealthAttribute() : nullptr) attribute->SetValue(health);
}

// Deaths

void MPDamageCallbacks::TransmitKill(SceneObject& target, const Vec3& position, const Vec3& force, SceneObject* attacker) {
    const int32_t viewId = RoomView::IdOf(&target), attackerViewId = RoomView::IdOf(attacker);
    if (viewId == 0) return;
    if (attacker && attackerViewId == 0)
        Log::Warning("{} has no RoomView, so the others don't learn whom it killed", PathInScene(*attacker));
    const int32_t told = attackerViewId == 0 ? Nobody : attackerViewId;
    if (target.Get<MPPlayer>())
        target.Get<RoomView>()->Call<&MPPlayer::ReceivePlayerKill>(RoomTarget::All, position, force, told);
    else {
        Ref(Owner().Get<RoomView>())
            ->Call<&MPDamageCallbacks::ReceiveObjectKill>(RoomTarget::Others, viewId, position, force, told);
    }
}

void MPDamageCallbacks::ReceiveObjectKill(int32_t viewId, const Vec3& position, const Vec3& force, int32_t attackerViewId,
                                          const RoomMessage& message) {
    if (!message.Sender.IsMasterClient()) return;
    MPHealth* target = FindOn<MPHealth>(viewId);
    if (!target || dynamic_cast<MPCharacterHealth*>(target)) return;
    target->Die(position, force, RoomView::ObjectOf(attackerViewId));
}

// Respawns of things; players tell theirs themselves

void MPDamageCallbacks::TransmitRespawn(SceneObject& target, const Vec3& position, const Quat& rotation, bool transformChange) {
    if (target.Get<MPPlayer>()) {
        if (Respawner* respawner = target.Get<Respawner>()) respawner->Respawn(position, rotation, transformChange);
    } else if (const int32_t viewId = RoomView::IdOf(&target); viewId != 0) {
        Ref(Owner().Get<RoomView>())
            ->Call<&MPDamageCallbacks::ReceiveObjectRespawn>(RoomTarget::Others, viewId, position, rotation);
    }
}

// Where it has come back there: a spawn point is drawn by lot.
void MPDamageCallbacks::ReceiveObjectRespawn(int32_t viewId, const Vec3& position, const Quat& rotation,
                                             const RoomMessage& message) {
    const BodyState place{position, ToEuler(rotation)};
    if (!message.Sender.IsMasterClient() || !place.IsPossible()) return;
    Respawner* respawner = FindOn<Respawner>(viewId);
    if (!respawner || dynamic_cast<CharacterRespawner*>(respawner)) return;
    respawner->Respawn(position, FromEuler(place.EulerAngles), /*transformChange=*/true);
}

}  // namespace game
