#include "game/character/shots/ShotEffects.h"

#include "engine/scene/Tween.h"
#include "game/character/Damage.h"
#include "game/character/Effects.h"
#include "game/character/Sounds.h"
#include "game/rig/Aim.h"

namespace game {

std::optional<Hit> WhatIsHit(const SceneObject& shooter, const Vec3& way, float length) {
    for (const Hit& hit : CastRayAll(Aim::ChestOf(shooter), way, length, Aim::WhatShotsMeet(shooter))) {
        const DamageTarget* target = DamageTarget::Of(*hit.Collider);
        const bool isOwn = hit.Object == &shooter || hit.Object->IsBelow(shooter);
        if (!isOwn && (!target || target->IsAlive())) return hit;
    }
    return std::nullopt;
}

void ShowFlight(const CharacterWeapon& weapon, const SceneObject& shooter, const Vec3& muzzle, const Vec3& target) {
    constexpr float Speed = 300, Further = 0.5f;  // m/s; m: copies stand a little elsewhere
    const Vec3 way = target - Aim::ChestOf(shooter);
    if (SceneObject* tracer = ShowAt(weapon.tracer, muzzle, LookRotation(way), /*seconds=*/1)) {
        StartTween(*tracer, muzzle, target, {.Seconds = Distance(muzzle, target) / Speed, .Easing = Ease::Linear},
                   [tracer](const Vec3& place) { tracer->SetPosition(place); });
    }

    const std::optional<Hit> hit = WhatIsHit(shooter, way, Length(way) + Further);
    if (!hit) return;
    const bool isBody = DamageTarget::Of(*hit->Collider) != nullptr;
    ShowAt(isBody ? weapon.bodyImpact : weapon.impact, hit->Point, LookRotation(hit->Normal));
    if (!isBody) PlayAt(weapon.impactSound, hit->Point);
}

}  // namespace game
