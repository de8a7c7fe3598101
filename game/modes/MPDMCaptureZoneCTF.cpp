/*
 * Shows a capture zone in the colour of the team that captures there now, and tells whether a
 * player is at a zone of the own team. Each frame compares that team with the one last shown, and
 * only a change recolours the meshes and raises the event. The test for a player searches all
 * zones of the stage.
 */
#include "game/modes/MPDMCaptureZoneCTF.h"

#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPTeamManager.h"
#include "game/modes/MPDMObjectiveBase.h"

namespace game {

COMPONENT(MPDMCaptureZoneCTF) {
    field.Order(10);  // its mark on the map listens when it starts
    field("gameType", &MPDMCaptureZoneCTF::gameType).Help("Of the matches for which it lies on the map");
    field("teamId", &MPDMCaptureZoneCTF::teamId).Range(0, 100).Help("The team that captures flags here");
    field("alpha", &MPDMCaptureZoneCTF::alpha).Range(0, 1).Help("How opaque a see-through mesh is");
}

bool MPDMCaptureZoneCTF::IsAtZoneOfItsTeam(const MPPlayer& player) {
    return std::ranges::any_of(Stage::Current().FindAll<MPDMCaptureZoneCTF>(), [&](const MPDMCaptureZoneCTF* zone) {
        const Collider* trigger = zone->Owner().Get<Collider>();
        return zone->Team() == player.TeamNumber() && trigger && player.IsCloseTo(*trigger, ReachOfCopies);
    });
}

void MPDMCaptureZoneCTF::OnCreate() { StaysInMatch(*this, gameType); }

int MPDMCaptureZoneCTF::Team() const { return MPTeamManager::TeamOnSide(teamId); }

void MPDMCaptureZoneCTF::OnFrame() {
    // shownTeam_ is empty at first, so the first frame shows the team in any case.
    if (shownTeam_ != Team()) ShowTeam();
}

void MPDMCaptureZoneCTF::ShowTeam() {
    shownTeam_ = Team();
    Color color = MPTeamManager::GetTeamColor(Team());
    for (MeshRenderer* renderer : Owner().GetAllInChildren<MeshRenderer>()) {
        renderer->tint = color;
        color.A = alpha;
        renderer->values["_BaseColor"] = color;
        // The colour is shared by the loop: without this the next mesh would get a see-through
        // tint.
        color.A = 1;
    }
    EventBus::RaiseOn(Owner(), "OnSetTeamOwner", Team(), /*transmits=*/false);
}

}  // namespace game
