#pragma once

#include "engine/ui/Theme.h"
#include "game/matchview/MiniMapHandler.h"

namespace engine::ui {
class Button;
}

namespace game {

class MPPlayer;

enum class OverrideType : int32_t { None, ForcedFriendly, ForcedEnemy };

// Shows its owner on the map, if the scene has one: the character around it, or its own object. On the owner it hears
// "OnSetTeamOwner" (int32_t team, bool), which colours a custom icon, and "OnAlarm" (bool), for which the icon blinks.
//
// A spawn zone is also a button, for a player who is dead and whose team owns it.
class MiniMapSceneObject final : public Component {
public:
    bool ownerIsOwnObject = false;
    bool isSpawnZone = false;
    int spawnGrouping = -1;
    bool syncRespawnerGrouping = true;  // the player comes back in the zone that it has chosen, until it is lost
    bool registerDeath = false;         // the icon goes while the owner is dead ...
    bool registerRespawn = false;       // ... and comes back
    OverrideType overrideType = OverrideType::None;
    std::string friendlyIcon = "circle", enemyIcon = "circle", customIcon;
    bool teamColorCustomIcon = false;  // else it says friend or enemy
    std::optional<Color> customColor;  // whosever it is
    Vec2 iconSize{20, 20};
    int order = 0;
    bool rotateWithObject = false;
    Int3 up{0, 1, 0};
    float iconOffsetRotation = 0;
    bool clampIcon = true;
    float hideDistance = 100;

    void SetTeamOwner(int32_t teamNumber);

    void OnCreate() override;
    void OnStart() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    void Show(bool isShown);
    Color ColorNow() const;
    void LoseZone();
    void Spawn();

    Ref<SceneObject> owner_;
    Ref<MPPlayer> player_;
    Ref<MiniMapUIObject> icon_;
    Ref<ui::Button> spawnButton_;
    int32_t teamNumber_ = -1;
    bool isAlarmed_ = false;
};

}  // namespace game
