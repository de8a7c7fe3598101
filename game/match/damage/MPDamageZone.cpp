/*
 * Hurts the locally played character at intervals while it stays inside a trigger volume. Entering
 * stores its health and schedules the first hit. Each hit schedules the next through the same
 * timer handle, and leaving or dying stops the timer and clears the victim. MPLocalPlayer::Damage
 * carries the harm on to the master client, so a zone looks after no one but the local player.
 */
#include "game/match/MPDamageZone.h"

#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/MPHealth.h"
#include "game/match/MPPlayer.h"

namespace game {

COMPONENT(MPDamageZone) {
    field("initialDamageDelay", &MPDamageZone::initialDamageDelay).Range(0, 3600).Unit("s").Help("After a player has entered");
    field("damageAmount", &MPDamageZone::damageAmount).Range(0, 1e6);
    field("damageInterval", &MPDamageZone::damageInterval).Range(0.01f, 3600).Unit("s");
}

static void DrawZones(LayerCanvas& canvas, World& /*world*/, const Camera& /*camera*/) {
    constexpr Color HalfRed{1, 0, 0, 0.5f};
    for (const auto* zone : Stage::Current().FindAll<MPDamageZone>()) {
        const Collider* collider = zone->Owner().Get<Collider>();
        if (!collider) continue;
        const auto [min, max] = collider->Bounds();
        // Two flat rectangles, at the bottom and the top of the collider's world bounds, so a
        // turned collider shows as a larger upright box.
        for (const float y : {min.y, max.y}) {
            canvas.Shapes.Polygon(
                std::array{Vec3(min.x, y, min.z), Vec3(max.x, y, min.z), Vec3(max.x, y, max.z), Vec3(min.x, y, max.z)},
                HalfRed);
        }
    }
}
DEBUG_LAYER("damage-zones", "Where players of a match are harmed", DrawZones);

static MPLocalPlayer* LocalPlayerOf(const Collider& other) { return other.Owner().GetInParents<MPLocalPlayer>(); }

void MPDamageZone::OnTriggerEnter(Collider& other) {
    // While a victim is held, another collider of the same character is not looked up and can't
    // restart the delay.
    const MPLocalPlayer* player = victim_ ? nullptr : LocalPlayerOf(other);
    MPHealth* health = player ? player->PlayerHealth() : nullptr;
    if (!health || !health->IsAlive()) return;
    victim_ = health;
    next_ = CallLater(*this, initialDamageDelay, [this] { Harm(); });
}

void MPDamageZone::OnTriggerExit(Collider& other) {
    if (victim_ && LocalPlayerOf(other)) LetGo();
}

void MPDamageZone::LetGo() {
    next_.Stop();
    victim_ = nullptr;
}

// Who dies here is its own attacker.
void MPDamageZone::Harm() {
    // Something else may have killed the victim since the last hit.
    if (!victim_ || !victim_->IsAlive()) return LetGo();
    SceneObject& body = victim_->HitObject();
    // The right factor acts first: the direction is tilted up or down, then turned about the
    // vertical.
    const Quat turn = AngleAxis(SharedRandom().NextFloat(0, 360), Up) * AngleAxis(SharedRandom().NextFloat(-90, 90), Right);
    const Vec3 place = body.Position() + turn * Forward * SharedRandom().NextFloat();
    MPLocalPlayer::Damage({.Amount = damageAmount, .Position = place, .Source = {.Owner = body}});
    // The hit itself may have killed. With a delay of 2 and an interval of 0.5, hits fall at 2,
    // 2.5 and 3 s.
    if (!victim_ || !victim_->IsAlive()) return LetGo();
    next_ = CallLater(*this, damageInterval, [this] { Harm(); });
}

}  // namespace game
