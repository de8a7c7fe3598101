#include "game/dealing/people/PedestrianSpawner.h"

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/navigation/Navigation.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "game/dealing/people/NewPedestrianModelSelector.h"
#include "game/dealing/people/PedestrianStateMachine.h"

namespace game {

COMPONENT(PedestrianSpawner) {
    using T = PedestrianSpawner;
    field("spawnOnStart", &T::spawnOnStart);
    field("spawnAmount", &T::spawnAmount).Range(0, 1000);
    field("pedestrianToSpawn", &T::pedestrianToSpawn).Help("A template that the settings of the room service list");
    field("spawnRadius", &T::spawnRadius).Range(0, 1000).Unit("m");
    field("maxAttempts", &T::maxAttempts).Range(1, 1000).Help("To find ground for one of them, before it waits");
    field("spawnDelay", &T::spawnDelay).Range(0.01f, 60).Unit("s");
}

void PedestrianSpawner::OnStart() {
    if (spawnOnStart) StartRoutine(SpawnPedestrians(spawnAmount));
}

// It waits for the navigation mesh, which may still be built. If the master client goes before all are there, the next one
// brings the others.
Routine PedestrianSpawner::SpawnPedestrians(int count) {
    const auto* looks = pedestrianToSpawn->Get<NewPedestrianModelSelector>();
    const int models = looks ? static_cast<int>(looks->models.size()) : 0;
    bool wasWarned = false;
    co_await Until([] { return RoomClient::CurrentRoom() != nullptr; });
    while (std::ssize(GetStage().FindAll<PedestrianStateMachine>()) < count) {
        co_await Seconds(spawnDelay);
        if (!RoomClient::IsMasterClient()) continue;
        if (const std::optional<Vec3> place = GetRandomPointOnNavMesh()) {
            const int32_t model = SharedRandom().NextInt(0, std::max(models, 1));
            RoomClient::InstantiateRoomObject(pedestrianToSpawn->Name(), *place, Identity, {model});
        } else if (!std::exchange(wasWarned, true)) {
            Log::Warning("{}: No valid spawn position found.", PathInScene(Owner()));
        }
    }
}

std::optional<Vec3> PedestrianSpawner::GetRandomPointOnNavMesh() const {
    for (int attempt = 0; attempt < maxAttempts; ++attempt) {
        if (const std::optional<Vec3> place = RandomPlaceNear(Owner().Position(), spawnRadius, MaskOf(NavArea::Pedestrians)))
            return place;
    }
    return {};
}

}  // namespace game
