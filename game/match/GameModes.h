#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <string>
#include <string_view>

namespace game {

// The game modes on offer, one below the other: an object with the mode's name, its MPMaster and its MPPlayerSpawner. The
// chosen one is active. They come with the scene of the menu and live on through all others.
//
// Hears "OnSelectGameMode" (name). Raises "InitGameModes" (MPMaster*) whenever the menu's scene has been loaded.
class GameModes final : public Component {
public:
    static GameModes* Instance();

    bool Has(std::string_view mode) const;
    const std::string& MenuScene() const { return menuScene_; }

    void OnCreate() override;

private:
    std::string menuScene_;
};

}  // namespace game
