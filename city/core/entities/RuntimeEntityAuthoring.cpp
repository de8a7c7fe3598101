/*
 * Gives a scene object an entity at run time. GetEntity makes it on first use; InitEntity then
 * adds component types, runs the initializers and ends with PostEntityInit. ReinitEntity goes
 * through the same steps with a new entity.
 */
#include "city/core/RuntimeEntityAuthoring.h"

#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(RuntimeEntityAuthoringBase) { field("addTransform", &RuntimeEntityAuthoringBase::addTransform); }
COMPONENT(RuntimeEntityAuthoring) { field.Base<RuntimeEntityAuthoringBase>(); }

Entity RuntimeEntityAuthoringBase::GetEntity() {
    if (!entity_) entity_ = CreateInitialEntity();
    return entity_;
}

Entity RuntimeEntityAuthoringBase::CreateInitialEntity() {
    EntityManager& entities = World::Default().Entities();
    if (!addTransform) return entities.Create();
    const Vec3 position = Owner().Position();
    const Quat rotation = Owner().Rotation();
    return entities.Create(LocalTransform{.Position = position, .Rotation = rotation},
                           LocalToWorld{.Position = position, .Rotation = rotation});
}

// The handle is cleared even if the world is already gone, so the next GetEntity makes a new
// entity. False means there was none to destroy.
bool RuntimeEntityAuthoringBase::DestroyEntity() {
    if (!entity_) return false;
    if (World* world = World::FindDefault()) world->Entities().Destroy(entity_);
    entity_ = {};
    return true;
}

void RuntimeEntityAuthoringBase::InitEntity() {
    EntityManager& entities = World::Default().Entities();
    const auto add = [&](const ComponentSet& set) {
        for (const ComponentType* type : set.Types())
            if (!type->BuildTime) entities.Add(GetEntity(), *type);
    };
    const auto providers = Owner().GetAll<IRuntimeEntityComponentSetProvider>();
    for (const auto* provider : providers) add(provider->GetComponentSet());
    // The custom types are added only if the object has at least one provider.
    if (!providers.empty()) add(GetCustomTypeList());

    // Initializers come after the component sets, so the values they write are not overwritten by
    // those.
    for (IRuntimeInitEntity* initializer : GetInitializers()) initializer->Initialize(entities, Owner(), GetEntity());
    PostEntityInit(GetEntity());
}

void RuntimeEntityAuthoringBase::ReinitEntity() {
    DestroyEntity();
    InitEntity();
}

}  // namespace city
