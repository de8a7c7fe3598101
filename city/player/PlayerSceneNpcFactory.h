#pragma once

#include "city/npc/NpcFactories.h"

namespace city {

// Hands out characters of the player that are scene objects, and connects them with its input.
class PlayerSceneNpcFactory : public NpcSceneFactoryBase<NpcBehaviourBase>, public IPlayerNpcFactory {
public:
    void Construct(const IMotionInput* motionInput, IShootTargetProvider* shootTargetProvider, WeaponFactory* weaponFactory,
                   IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer);
    SceneObject* Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) override;

protected:
    void Initialize(NpcBehaviourBase& npc) override;

private:
    const IMotionInput* motionInput_ = nullptr;
    IShootTargetProvider* shootTargetProvider_ = nullptr;
};

}  // namespace city
