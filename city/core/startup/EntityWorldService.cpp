#include "city/core/EntityWorldService.h"

#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(EntityWorldService) { field.Order(-10000); }

Routine EntityWorldService::DisposeWorldRoutine(bool autoRecreateWorld) {
    co_await EndOfFrame();
    DisposeWorld(autoRecreateWorld);
}

void EntityWorldService::DisposeWorld(bool autoRecreateWorld) {
    OnEntitySceneUnload();
    World::DisposeDefault();
    if (autoRecreateWorld) CreateWorld();
}

void EntityWorldService::CreateWorld() { World::CreateDefault(); }

}  // namespace city
