/*
 * Builds one object per game mode for teams from a shared template, and keeps them through scene
 * changes so that one can be chosen in the menu and played on a map. BuildScene() makes the copies
 * as children of this object; OnCreate() shows the first child and lets the event OnSelectGameMode
 * change the choice by name. The peer's first GameModes stays, and later ones remove themselves.
 */
#include "game/match/GameModes.h"

#include "engine/base/Log.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ShowOnly.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayerSpawner.h"
#include "game/match/MPTeamManager.h"

namespace game {

RECORD(TeamMode) {
    field("Name", &TeamMode::Name);
    field("SceneId", &TeamMode::SceneId).Range(1, 999).Help("Odd, and of no other RoomView of any scene");
    field("GameType", &TeamMode::GameType).Help("Of the objectives that lie on the maps for it; empty: none");
    field("Icon", &TeamMode::Icon);
    field("Goal", &TeamMode::Goal).Help("What players have to do, in a sentence");
    field("Ability", &TeamMode::Ability).Help("A component that each character gets; empty: none");
    field("LoneTeam", &TeamMode::LoneTeam)
        .Range(0, 100)
        .Help("Of a player who tries the mode alone, where only one team has something to do; 0: by lot");
    field("RoundDuration", &TeamMode::RoundDuration).Range(0, 86400).Unit("s").Help("None: that of the template");
    field("ChangesSides", &TeamMode::ChangesSides).Help("Between rounds, teams change where they begin and what they guard");
    field("GoalsOfSides", &TeamMode::GoalsOfSides).Help("The goal for each side, on the map");
}
COMPONENT(GameModes) {
    field.Order(-100);  // before the modes run any hook
    field("teamMode", &GameModes::teamMode).Help("The template of all modes for teams");
    field("teamModes", &GameModes::teamModes);
}

namespace {
PerPeer<Ref<GameModes>> instance;
}

GameModes* GameModes::Instance() { return instance->Get(); }

bool GameModes::Has(std::string_view mode) const { return Owner().FindChild(mode) != nullptr; }

void GameModes::BuildScene() {
    for (const TeamMode& each : teamModes) {
        SceneObject& mode = GetStage().Copy(*teamMode, &Owner());
        mode.SetName(each.Name);
        Ref(mode.Get<RoomView>())->sceneId = each.SceneId;
        MPMaster& master = *Ref(mode.Get<MPMaster>());
        // An empty GameType keeps the template's, while icon, goal and sides below are overwritten
        // even when empty.
        if (!each.GameType.empty()) master.gameType = each.GameType;
        master.icon = each.Icon;
        master.goal = each.Goal;
        master.goalsOfSides = each.GoalsOfSides;
        master.changesSides = each.ChangesSides;
        // None keeps the template's duration, but 0 replaces it: with a template of 300, none
        // gives 300 and 0 gives 0, a round without a time limit.
        master.roundDuration = each.RoundDuration.value_or(master.roundDuration);
        Ref(mode.Get<MPTeamManager>())->loneTeam = each.LoneTeam;
        if (each.Ability.empty()) continue;
        AddComponentsSection& added = Ref(mode.Get<MPPlayerSpawner>())->addComponents;
        // Both lists get it, so a character has the component whether it is the peer's own or
        // somebody else's.
        for (std::vector<AddedComponent>* list : {&added.Local, &added.Remote})
            list->push_back({.ComponentName = each.Ability});
    }
}

void GameModes::OnCreate() {
    // The early return comes before any listener is added, so one selection isn't handled twice.
    if (*instance) {  // the menu has been loaded again
        Owner().SetActive(false);
        return Destroy(&Owner());
    }
    *instance = this;
    // Whichever scene holds the first GameModes counts as the menu from now on.
    menuScene_ = Owner().GetScene()->Name();
    GetStage().Keep(Owner());
    if (Owner().ChildCount() == 0) return Log::Error("{}: nothing can be played. Give its GameModes a mode.", Name());
    ShowOnly(Owner(), Owner().Child(0));
    EventBus::Listen(*this, "OnSelectGameMode", [this](const std::string& mode) {
        // An unknown name leaves the shown mode as it is.
        if (const SceneObject* chosen = Owner().FindChild(mode)) ShowOnly(Owner(), chosen);
    });
    GetStage().OnSceneLoaded.Add(this, [this](const Scene& scene) {
        if (scene.Name() == menuScene_) EventBus::Raise("InitGameModes", MPMaster::Instance());
    });
}

}  // namespace game
