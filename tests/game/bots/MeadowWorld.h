#pragma once

#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "tests/game/world/TestWorld.h"

namespace game {

// The city's ground is there, but not what builds the rest of it.
struct MeadowWorld : TestWorld {
    explicit MeadowWorld(Over over = Over::Loopback) : TestWorld(over) {
        Server.Do([] {
            NavMeshSurface& city = *Manager().instancePrefab->GetInChildren<NavMeshSurface>();
            city.SetEnabled(true);
            city.buildOnStart = true;
            Stage::Current().Create("Meadow", &city.Owner()).Add<BoxCollider>().SetSize({200, 0.02f, 200});
        });
    }
};

}  // namespace game
