#include "city/demos/tiles/RuntimeRoadChunkTile.h"

#include "city/core/WorldInteractView.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "engine/scene/Describe.h"

namespace city::tiles {

COMPONENT(RuntimeRoadChunkTile) {
    field("worldButton", &RuntimeRoadChunkTile::worldButton);
    field("runtimeSegment", &RuntimeRoadChunkTile::runtimeSegment);
    field("meshParent", &RuntimeRoadChunkTile::meshParent).Help("All that is seen of it. It begins switched off");
}

void RuntimeRoadChunkTile::OnStart() {
    worldButton->SetWorldButton(
        Owner().Position(), [this] { SwitchState(); }, "Build the village");
}

void RuntimeRoadChunkTile::SwitchActive(bool isActive) {
    isActive_ = isActive;
    meshParent->SetActive(isActive);
    isActive ? runtimeSegment->PlaceSegment() : runtimeSegment->RemoveSegment();
    worldButton->SetText(isActive ? "Remove the village" : "Build the village");
}

}  // namespace city::tiles
