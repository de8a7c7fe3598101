#pragma once

#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/npc/NpcBehaviour.h"

#include <optional>

// Characters whose body is an entity: systems move it, and the scene object shows it, shoots and takes hits.
// NpcEntityFactories.h puts the two together.
namespace city {

class NpcBehaviourEntity : public NpcBehaviourBase, public INpcEntity {
public:
    NpcEntityShapeType npcType = NpcEntityShapeType::Player;  // which body it gets

    void Bind(Entity body);
    Entity RelatedEntity() override { return relatedEntity_; }
    bool HasEntity() const override;
    void DestroyEntity() override;  // the pools take both back

    // Announces its entity. One of the band takes the place of that index around the player.
    void Initialize(const Vec3& spawnPosition, int localSpawnIndex) override;
    bool ShouldAimingAlways() const override { return false; }
    void Landed() override;

    // It walks there, turns and waits, until it is sent elsewhere or set free. The identity leaves it as it came. Not for
    // the player's own character, which obeys nobody else.
    void SetCustomTarget(const Vec3& targetPosition, const Quat& targetRotation = Identity);
    void ResetCustomTarget();

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override;

protected:
    EntityManager* Entities() const;  // null while it has no entity

private:
    bool IsOfBand() const override;
    void LeaveEntity();

    Entity relatedEntity_;
    bool isBound_ = false;
};

// Shoots and looks for targets only in combat.
class EnemyNpcBehaviourEntity : public NpcBehaviourEntity {
public:
    bool ShouldMoving = false;  // it obeys its input out of combat, too

    bool InCombat() const { return inCombat_; }
    void SetInCombat(bool inCombat);

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    bool inCombat_ = false;
};

// The health of the entity, as that of its object.
class NpcEntityHealthBehaviour : public HealthBehaviourBase {
public:
    int CurrentHealth() const override;
    void Initialize(int initialHP) override;  // before there is an entity, it waits for one

    void OnCreate() override;

protected:
    int MaxHp() const override;
    void SetCurrentHealth(int health) override;
    void HandleHitReaction(const Vec3& position, const Vec3& forceDirection) override;
    void ActivateDeathVFX() override;

    EntityManager* Entities() const;  // null while there is no entity
    Entity Body() const { return npcEntity_->RelatedEntity(); }

private:
    Ref<IHybridEntityRef> npcEntity_;
    Ref<INpcHitReaction> npcHitReaction_;
    std::optional<int> awaited_;
};

// For pedestrians, whose ragdoll comes from a pool.
class PedestrianEntityHealthBehaviour : public NpcEntityHealthBehaviour {
protected:
    void ActivateDeathVFX() override;
};

// For the entity of a character that is a scene object.
class NpcHybridComponent : public HybridComponentBase, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

}  // namespace city
