#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine {
class NavMeshSurface;
}

namespace game {

class CityGen;

// Makes the city before the first frame of its scene, and then the navigation mesh, over the frames that follow.
class ManageGenerate final : public Component {
public:
    Ref<CityGen> generateCity;  // these two are found in the scene unless they are set
    Ref<NavMeshSurface> aISurface;
    uint64_t fingerprint = 0;  // of all that was made, from the second frame on: the same on all peers

    bool navMeshCreated() const;
    void GenerateCity();
    void GenerateNavMesh();

    void OnStart() override;

private:
    Routine Finish();
};

}  // namespace game
