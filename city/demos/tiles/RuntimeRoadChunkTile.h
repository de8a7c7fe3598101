#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

namespace city {
class WorldInteractView;
}

namespace city::tiles {

class RuntimeRoadTile;
class RuntimeSegment;

// A piece of road that is built already. A button above it switches it on and off.
class RuntimeRoadChunkTile : public Component {
public:
    Ref<WorldInteractView> worldButton;
    Ref<RuntimeSegment> runtimeSegment;
    Ref<SceneObject> meshParent;  // all that is seen of it; off to begin with
    Ref<RuntimeRoadTile> gate;    // its end at the map, where the player's roads join it; may be missing

    void SwitchState() { SwitchActive(!isActive_); }
    void SwitchActive(bool isActive);

    void OnStart() override;  // it is there already when the player had built it

private:
    bool isActive_ = false;
};

}  // namespace city::tiles
