#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/scene/SceneObject.h"

namespace city {

// Components of a scene object that have a say in the entity that it creates while the game runs: which components it
// gets ...
struct IRuntimeEntityComponentSetProvider {
    virtual ComponentSet GetComponentSet() const = 0;

protected:
    ~IRuntimeEntityComponentSetProvider() = default;
};
// ... and what is in them.
struct IRuntimeInitEntity {
    virtual void Initialize(EntityManager& entities, SceneObject& root, Entity entity) = 0;

protected:
    ~IRuntimeInitEntity() = default;
};

// Gives its scene object an entity, for as long as the object lives.
class RuntimeEntityAuthoringBase : public Component {
public:
    bool addTransform = true;

    Entity GetEntity();  // created when there is none
    bool HasEntity() const { return static_cast<bool>(entity_); }
    bool DestroyEntity();                 // false when there was none
    void ResetEntity() { entity_ = {}; }  // somebody else answers for it now
    void InitEntity();
    void ReinitEntity();  // a fresh one

    void OnDestroy() override { DestroyEntity(); }

protected:
    virtual ComponentSet GetCustomTypeList() const { return {}; }
    virtual std::vector<IRuntimeInitEntity*> GetInitializers() const { return Owner().GetAll<IRuntimeInitEntity>(); }
    virtual Entity CreateInitialEntity();
    virtual void PostEntityInit(Entity) {}

private:
    Entity entity_;
};

class RuntimeEntityAuthoring : public RuntimeEntityAuthoringBase {
public:
    void OnStart() override { InitEntity(); }
};

}  // namespace city
