#include "city/npc/Health.h"
#include "city/npc/Weapon.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(BulletBehaviour) {
    field("speed", &BulletBehaviour::speed).Range(0, 2000).Unit("m/s");
    field("lifetime", &BulletBehaviour::lifetime).Range(0, 60).Unit("s");
    field("damage", &BulletBehaviour::damage).Range(0, 10000);
    field("castMask", Named<Layers::Names>(&BulletBehaviour::castMask)).Help("What it can hit");
}
COMPONENT(BulletFactory) {
    field.Base<KeyedFactory>();
    field("autoPopulate", &BulletFactory::autoPopulate);
    field("prefabData", &BulletFactory::prefabData);
}

void BulletBehaviour::Initialize(const Vec3& heading, const Vec3& spawnPosition, FactionType factionType) {
    factionType_ = factionType;
    disableTime_ = GetStage().Time.Now().Elapsed + lifetime;
    Owner().SetPositionAndRotation(spawnPosition, LookRotation(heading));
}

void BulletBehaviour::Destroy() { ObjectPoolHelper::ReturnToPool(Owner()); }

bool BulletBehaviour::Hurts(const SceneObject& target) const {
    const auto* side = target.Get<IFactionProvider>();
    return factionType_ == FactionType{} || !side || HasAny(factionType_, ~side->FactionType());
}

bool BulletBehaviour::Strike(const SceneObject& target, const Vec3& point) {
    IHealth* health = target.Get<IHealth>();
    if (!health || !Hurts(target)) return false;
    const Vec3 direction = Owner().Forward();
    Destroy();
    health->TakeDamage(damage, point, direction);
    return true;
}

void BulletBehaviour::OnStep() {
    const float step = speed * GetStage().Time.FixedStep;
    const Vec3 forward = Owner().Forward(), start = Owner().Position();
    Owner().SetPosition(start + forward * step);
    // Shoulders are higher than the roofs of most cars, and nobody aims over a car at which they point.
    constexpr float HalfHeight = 0.2f;
    const QueryBox below{start - Up * HalfHeight, {0.01f, HalfHeight, 0.01f}};
    const QueryFilter targets{.Layers = castMask, .Triggers = false};
    // A cast leaves out what it starts in: whoever is so near that the muzzle touches them. Of unknown side may be the shooter.
    for (const Collider* touched : OverlapBox(below, targets))
        if (touched->Owner().Get<IFactionProvider>() && Strike(touched->Owner(), start)) return;
    if (const auto hit = CastBox({below, forward, step, targets}); hit && Strike(*hit->Object, hit->Point)) return;
    if (GetStage().Time.Now().Elapsed >= disableTime_) Destroy();
}

void BulletFactory::SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                                FactionType factionType) {
    if (BulletBehaviour* bullet = Get(bulletType)) bullet->Initialize(heading, spawnPosition, factionType);
}

}  // namespace city
