#pragma once

#include "city/npc/NpcBehaviourEntity.h"
#include "city/npc/NpcFactories.h"
#include "engine/navigation/NavMeshSurface.h"

// Hand out characters whose body is an entity, and the scene objects of players that have another body.
namespace city {

// Makes the bodies.
class NpcEntityFactory : public Component {
public:
    Ref<NavMeshSurface> navMesh;  // off until somebody comes who finds the way without a player

    // With its health, its side and whatever shows it. Null, after a line in the log, when the scene has no body of that kind.
    Entity Spawn(NpcEntityShapeType shapeType, SceneObject& character, const Vec3& spawnPosition,
                 const Quat& spawnRotation) const;
};

class NpcHybridEntityFactoryBase : public SimpleStringKeyFactoryBase<NpcBehaviourEntity> {
public:
    void Construct(NpcEntityFactory& npcEntityFactory, WeaponFactory* weaponFactory, IBulletFactory* bulletFactory,
                   ISoundPlayer* soundPlayer);

protected:
    // Without an id anybody comes: one after the other, as they stand in the list.
    SceneObject* Spawn(std::string_view npcId, const Vec3& position, const Quat& rotation);

private:
    std::string NextId();

    Ref<NpcEntityFactory> npcEntityFactory_;
    NpcArmoury armoury_;
    int comers_ = 0;
};

template <typename TService>
class NpcHybridEntityFactory : public NpcHybridEntityFactoryBase, public TService {
public:
    using NpcHybridEntityFactoryBase::Get;
    SceneObject* Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) override {
        return Spawn(npcId, spawnPosition, spawnRotation);
    }
};

class PlayerNpcFactory : public NpcHybridEntityFactory<IPlayerNpcFactory> {};
class PlayerMobNpcFactory : public NpcHybridEntityFactory<IPlayerMobNpcFactory> {};
class PoliceNpcFactory : public NpcHybridEntityFactory<INpcFactory> {};

// Players that are scene objects through and through.
class PlayerHybridSceneNpcFactory : public SimpleCustomTypedFactoryBase, public IPlayerNpcFactory {
public:
    using SimpleCustomTypedFactoryBase::Get;
    SceneObject* Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) override;
};

}  // namespace city
