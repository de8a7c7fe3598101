#pragma once

#include "engine/scene/SceneBuilder.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// What a mode for teams has of its own.
struct TeamMode {
    std::string Name;
    int32_t SceneId = 0;                 // of its RoomView
    std::string GameType;                // of the objectives that lie on the maps for it; empty: none
    std::string Icon, Goal;              // as in MPMaster
    std::string Ability;                 // a component that each character gets; empty: none
    int LoneTeam = 0;                    // of a player who is alone; 0: by lot
    std::optional<float> RoundDuration;  // s; none: that of the template
    bool ChangesSides = false;           // these two as in MPMaster
    std::vector<std::string> GoalsOfSides;
};

// The game modes on offer, one below the other: an object with the mode's name, its MPMaster and its MPPlayerSpawner. Those for
// teams are copies of one template. The chosen mode is active. They come with the scene of the menu and live on through all
// others.
//
// Hears "OnSelectGameMode" (name). Raises "InitGameModes" (MPMaster*) whenever the menu's scene has been loaded.
class GameModes final : public SceneBuilder {
public:
    Ref<SceneObject> teamMode;  // the template
    std::vector<TeamMode> teamModes;

    static GameModes* Instance();

    bool Has(std::string_view mode) const;
    const std::string& MenuScene() const { return menuScene_; }

    void BuildScene() override;
    void OnCreate() override;

private:
    std::string menuScene_;
};

}  // namespace game
