#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class MPPlayer;

// A trigger in which a team captures flags. The meshes on and below its object have the team's colour.
class MPDMCaptureZoneCTF final : public Component {
public:
    std::string gameType = "CTF";  // of the matches for which it lies on the map
    int teamId = 0;                // on whose side it lies
    float alpha = 0.15f;           // how opaque a see-through mesh is

    // With some tolerance: the master client sees others a bit further back.
    static bool IsAtZoneOfItsTeam(const MPPlayer& player);
    int Team() const;  // that captures flags here in this round

    void OnCreate() override;
    void OnFrame() override;

private:
    void ShowTeam();

    std::optional<int> shownTeam_;
};

}  // namespace game
