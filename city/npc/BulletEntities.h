#pragma once

#include "city/npc/Components.h"
#include "city/npc/Weapon.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/CarHashMap.h"

// Bullets that are entities. They hurt by events: who is hit in one frame has less health in the next.
namespace city {

// On a bullet's template.
class BulletEntityAuthoring : public Component {
public:
    float flySpeed = 0;
    float lifeTime = 6;
    int damageValue = 1;
};

class BulletEntityPrefabContainer : public SettingsAsset {
public:
    SerializableObjectDictionary<BulletType, SceneObject> bulletEntityDataDictionary;
};

// Brings the templates into the scene.
class BulletEntityPrefabAuthoring : public Component {
public:
    Ref<BulletEntityPrefabContainer> bulletEntityPrefabContainer;
};

class BulletEntityFactory : public Component, public IBulletFactory {
public:
    void SpawnBullet(const Vec3& heading, const Vec3& spawnPosition, BulletType bulletType,
                     const BulletComponent& source) override;
    void OnCreate() override;

private:
    void Initialize();  // once the scene's entities are there
    std::map<BulletType, Entity> bulletPrefabs_;
};

constexpr float BulletRange = 36;  // metres

// Whether a bullet of one side can hurt somebody of the other.
constexpr bool CanHit(FactionType bullet, FactionType target) {
    return bullet == FactionType::All || target == FactionType::All || bullet != target;
}

// Whether this is a car that the bullet is not to strike, see BulletComponent::OnlyCar. It flies past.
bool IsSpared(const EntityManager& entities, Entity target, const BulletComponent& bullet);
Entity FindCarAimedAt(EntityManager& entities);  // under the player's crosshair; null: none

// The first that a bullet meets on its way. It flies over the dead.
struct BulletHit {
    Entity Target;    // null: nobody
    float Share = 2;  // of the way that is free
};
BulletHit FindCar(const EntityManager& entities, const CarGrid& cars, const BulletWayComponent& way,
                  const BulletComponent& bullet);
BulletHit FindPerson(const EntityManager& entities, const PeopleGrid& people, const BulletWayComponent& way,
                     FactionType bullet);
// The same for a line of sight that comes down from above: only then do heights count. It may pass people by so many metres.
BulletHit FindInSight(const EntityManager& entities, const BulletWayComponent& sight, FactionType bullet, float beside = 0,
                      std::span<const Entity> seenThrough = {});
// The vans, lorries and buses that hide the end of such a line. Lower cars hide no more than somebody's legs.
std::vector<Entity> FindHiding(const EntityManager& entities, const BulletWayComponent& sight);

}  // namespace city
