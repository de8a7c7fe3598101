/*
 * Bakes templates for bullets and copies one for each shot. A bullet's own baker stores its speed,
 * lifetime and damage, and the container's baker records one template per type. Once the scene's
 * entities are loaded, the factory gathers these records into a map, in which SpawnBullet looks up
 * the type. A shot before that finds no template and is only logged.
 */
#include "city/core/EntityPools.h"
#include "city/core/SceneBootstrap.h"
#include "city/npc/BulletEntities.h"
#include "city/utility/EnumMembers.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

// The declaration is enough, as the type serves only to ask the world whether it has this system.
struct BulletLifeTimeSystem;

COMPONENT(BulletEntityAuthoring) {
    field("flySpeed", &BulletEntityAuthoring::flySpeed).Range(0, 2000).Unit("m/s");
    field("lifeTime", &BulletEntityAuthoring::lifeTime).Range(0, 600).Unit("s");
    field("damageValue", &BulletEntityAuthoring::damageValue).Range(0, 10000);
}
ASSET(BulletEntityPrefabContainer) {
    field("bulletEntityDataDictionary", &BulletEntityPrefabContainer::bulletEntityDataDictionary);
}
COMPONENT(BulletEntityPrefabAuthoring) {
    field("bulletEntityPrefabContainer", &BulletEntityPrefabAuthoring::bulletEntityPrefabContainer);
}
COMPONENT(BulletEntityFactory) {}

BAKER(BulletEntityAuthoring) {
    const Entity bullet = baker.Self();
    // Both are left at their defaults on the template. SpawnBullet fills them anew for each shot.
    baker.Entities().Add(bullet, ComponentSet::Of<BulletComponent, BulletWayComponent>());
    PoolEntityUtils::AddPoolComponents(baker.Entities(), bullet);
    baker.Add(bullet, BulletStatsComponent{authoring.flySpeed, authoring.lifeTime, authoring.damageValue});
}

BAKER(BulletEntityPrefabAuthoring) {
    if (!authoring.bulletEntityPrefabContainer) return;
    for (const auto& [type, bullet] : authoring.bulletEntityPrefabContainer->bulletEntityDataDictionary)
        baker.Add(baker.Extra(), BulletEntityPrefab{.PrefabEntity = baker.Of(bullet), .BulletType = type});
}

void BulletEntityFactory::OnCreate() {
    // The records that Initialize reads are there only after the entities have been loaded.
    SceneBootstrapBase::OnEntityLoaded->Add(this, [this] { Initialize(); });
}

void BulletEntityFactory::Initialize() {
    // The event may come again with another scene, and templates of the former one must not
    // linger.
    bulletPrefabs_.clear();
    Query<const BulletEntityPrefab>(World::Default().Entities()).Each([&](const BulletEntityPrefab& prefab) {
        // try_emplace does not overwrite, so the first template of a type stays in use and a
        // second is only reported.
        if (!bulletPrefabs_.try_emplace(prefab.BulletType, prefab.PrefabEntity).second) {
            Log::Error("BulletEntityFactory {}. There are two templates for the bullet {}. Remove one", Name(),
                       EnumExtension::GetName(prefab.BulletType));
        }
    });
}

void BulletEntityFactory::SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                                      const BulletComponent& source) {
    World& world = World::Default();
    if (!world.FindSystem<BulletLifeTimeSystem>()) return;  // the settings allow no bullets, so nobody would take it back
    EntityManager& entities = world.Entities();
    const auto prefab = bulletPrefabs_.find(bulletType);
    // The map may still hold a template that has been destroyed since it was filled, so its
    // existence is checked before the copy.
    if (prefab == bulletPrefabs_.end() || !entities.Exists(prefab->second)) {
        return Log::Error("BulletEntityFactory {}. The scene has no template for the bullet {}", Name(),
                          EnumExtension::GetName(bulletType));
    }
    const Entity bullet = entities.Copy(prefab->second);
    const Quat rotation = LookRotation(heading);
    entities.Set(bullet, LocalTransform{.Position = spawnPosition, .Rotation = rotation});
    // Otherwise the copy would keep the template's place in the world until its transform is next
    // computed.
    entities.Set(bullet, LocalToWorld{.Position = spawnPosition, .Rotation = rotation});
    entities.Set(bullet, source);
    // The way starts with no length at the muzzle. Nothing between the template's place and the
    // shooter can thus be hit.
    entities.Set(bullet, BulletWayComponent{spawnPosition, spawnPosition});
}

}  // namespace city
