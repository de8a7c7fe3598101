#include "city/demos/tiles/RuntimeRoadManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city::tiles {

COMPONENT(RuntimeRoadManager) {}

void RuntimeRoadManager::OnCreate() {
    SingletonSceneComponent::OnCreate();
    Log::Information(
        "RuntimeRoadManager. Make sure you have added the build define 'RUNTIME_ROAD' to the project's build settings for the "
        "current platform.\nPlaced roads do not carry traffic: see docs/tiles.md");
}

}  // namespace city::tiles
