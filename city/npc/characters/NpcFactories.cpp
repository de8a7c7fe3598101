/*
 * Registers the scene factory for police and gives whatever it hands out the City faction before
 * the caller sees it.
 */
#include "city/npc/NpcFactories.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PoliceSceneNpcFactory) {
    field.Inject<&PoliceSceneNpcFactory::Construct>();
    field.Base<KeyedFactory>();
    field("autoPopulate", &PoliceSceneNpcFactory::autoPopulate);
    field("prefabData", &PoliceSceneNpcFactory::prefabData);
}

void ReportUnknownNpc(const Component& factory, std::string_view npcId) {
    Log::Error("{0}. Npc ID '{1}' not found. Make sure you have added the NPC to the {0}.", factory.Name(), npcId);
}

SceneObject* PoliceSceneNpcFactory::Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) {
    NpcBehaviourBase* npc = NpcSceneFactoryBase::Get(std::string(npcId), spawnPosition, spawnRotation);
    if (!npc) return nullptr;
    // The faction is set on the weapon holder, so each prefab here needs one. An id that yields no
    // character has already returned null.
    npc->WeaponHolder().SetFactionType(FactionType::City);
    return &npc->Owner();
}

}  // namespace city
