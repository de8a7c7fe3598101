#include "city/player/PlayerSceneNpcFactory.h"

#include "city/player/PlayerSpawn.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerSceneNpcFactory) {
    field.Inject<&PlayerSceneNpcFactory::Construct>();
    field.Base<KeyedFactory>();
    field("autoPopulate", &PlayerSceneNpcFactory::autoPopulate);
    field("prefabData", &PlayerSceneNpcFactory::prefabData);
}

void PlayerSceneNpcFactory::Construct(const IMotionInput* motionInput, IShootTargetProvider* shootTargetProvider,
                                      WeaponFactory* weaponFactory, IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer) {
    NpcSceneFactoryBase::Construct(weaponFactory, bulletFactory, soundPlayer);
    motionInput_ = motionInput;
    shootTargetProvider_ = shootTargetProvider;
}

void PlayerSceneNpcFactory::Initialize(NpcBehaviourBase& npc) {
    NpcSceneFactoryBase::Initialize(npc);
    if (auto* input = npc.Owner().Get<PlayerNpcInputBehaviour>()) input->Initialize(motionInput_, shootTargetProvider_);
}

SceneObject* PlayerSceneNpcFactory::Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) {
    NpcBehaviourBase* npc = NpcSceneFactoryBase::Get(std::string(npcId), spawnPosition, spawnRotation);
    if (!npc) return nullptr;
    npc->CanControl = true;
    npc->WeaponHolder().SetFactionType(FactionType::Player);
    return &npc->Owner();
}

}  // namespace city
