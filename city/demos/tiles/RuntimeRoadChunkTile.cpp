/*
 * Switches a ready-made piece of road on and off through a button in the world. SwitchActive keeps
 * four things in step: what is seen, the placed segment, the join to the player's roads at the
 * gate, and the button's text. OnStart asks the placer whether the piece was there before and
 * restores it.
 */
#include "city/demos/tiles/RuntimeRoadChunkTile.h"

#include "city/core/WorldInteractView.h"
#include "city/demos/tiles/RuntimeRoadTilePlacer.h"
#include "city/demos/tiles/RuntimeSegment.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city::tiles {

COMPONENT(RuntimeRoadChunkTile) {
    field("worldButton", &RuntimeRoadChunkTile::worldButton);
    field("runtimeSegment", &RuntimeRoadChunkTile::runtimeSegment);
    field("meshParent", &RuntimeRoadChunkTile::meshParent).Help("All that is seen of it. It begins switched off");
    field("gate", &RuntimeRoadChunkTile::gate)
        .Help("Its end at the map, where other tiles join it. It lies on the first cell beyond");
}

void RuntimeRoadChunkTile::OnStart() {
    // Set up before the restoring below, because SwitchActive changes the text that is given here.
    worldButton->SetWorldButton(
        Owner().Position(), [this] { SwitchState(); }, "Build the village");
    const auto* placer = GetStage().FindFirst<RuntimeRoadTilePlacer>();
    if (placer && gate && placer->WasOutside(*gate)) SwitchActive(true);
}

void RuntimeRoadChunkTile::SwitchActive(bool isActive) {
    isActive_ = isActive;
    meshParent->SetActive(isActive);
    isActive ? runtimeSegment->PlaceSegment() : runtimeSegment->RemoveSegment();
    // Without a placer or a gate the piece still appears and its segment is placed, but it joins
    // no other tiles.
    if (auto* placer = GetStage().FindFirst<RuntimeRoadTilePlacer>(); placer && gate)
        isActive ? placer->JoinOutside(*gate) : placer->PartFromOutside(*gate);
    worldButton->SetText(isActive ? "Remove the village" : "Build the village");
}

}  // namespace city::tiles
