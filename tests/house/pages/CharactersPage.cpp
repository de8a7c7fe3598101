#include "city/npc/NpcBehaviourEntity.h"
#include "city/npc/NpcFactories.h"

// What docs/characters.md shows.
namespace city::characters_page {

void SendAnOfficer(INpcFactory& factory, const Vec3& place, const Vec3& door, const Quat& facing) {
    SceneObject* object = factory.Get("PoliceMan", place, Identity);  // null for an unknown id
    auto& officer = *object->Get<EnemyNpcBehaviourEntity>();
    officer.Initialize(place, /*localSpawnIndex=*/-1);
    officer.SetInCombat(true);  // it goes for the nearest of the player's side

    officer.SetInCombat(false);
    officer.SetCustomTarget(door, facing);  // it walks there, turns and waits ...
    officer.ResetCustomTarget();            // ... until it is set free

    officer.DestroyEntity();  // both go back to their pools
}

}  // namespace city::characters_page
