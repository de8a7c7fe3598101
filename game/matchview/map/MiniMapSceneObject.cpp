/*
 * Puts one scene object on the minimap and keeps its icon's colour, picture and visibility up to
 * date. OnCreate finds the owner and listens to its events, OnStart registers the icon with the
 * map, and OnFrame works out the colour anew from the team number. In a scene without a map icon_
 * stays null, so the code that touches it checks for that first. A spawn zone's icon also carries
 * a button, through which the local player comes back there and may keep the zone for later
 * respawns.
 */
#include "game/matchview/map/MiniMapSceneObject.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Controls.h"
#include "game/character/EventBus.h"
#include "game/character/Respawner.h"
#include "game/character/SpawnPoint.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPTeamManager.h"
#include "game/matchview/TeamLook.h"

namespace game {

COMPONENT(MiniMapSceneObject) {
    using T = MiniMapSceneObject;
    field("ownerIsOwnObject", &T::ownerIsOwnObject).Help("Not the character around it");
    field("isSpawnZone", &T::isSpawnZone).Help("The dead can click it to come back there");
    field("spawnGrouping", &T::spawnGrouping).ShowIf("isSpawnZone");
    field("syncRespawnerGrouping", &T::syncRespawnerGrouping).ShowIf("isSpawnZone");
    field("registerDeath", &T::registerDeath).Help("The icon goes when the owner dies");
    field("registerRespawn", &T::registerRespawn).Help("The icon comes back with the owner");
    field("overrideType", &T::overrideType);
    field("friendlyIcon", &T::friendlyIcon);
    field("enemyIcon", &T::enemyIcon);
    field("customIcon", &T::customIcon).Help("Instead of both, in a colour that says whose it is");
    field("teamColorCustomIcon", &T::teamColorCustomIcon).Help("The team's own colour, not that of a friend or an enemy");
    field("customColor", &T::customColor).Help("Of a custom icon, whosever it is");
    field("iconSize", &T::iconSize).Range(1, 1000);
    field("order", &T::order).Range(-100, 100).Help("An icon with a larger one lies in front of the others");
    field("rotateWithObject", &T::rotateWithObject);
    field("up", &T::up).Range(-1, 1).Help("The owner's axis about which it turns. 0 0 1, and not with the object: it spins");
    field("iconOffsetRotation", &T::iconOffsetRotation).Unit("degrees");
    field("clampIcon", &T::clampIcon).Help("It stays at the border of the map while its owner is beyond that");
    field("hideDistance", &T::hideDistance).Range(0, 100000).Unit("m").Help("But not when it is so far away");
}

// Whoever switches its object on may tell at once whose it is.
void MiniMapSceneObject::OnCreate() {
    // Without an MPPlayer among the parents the component's own object is the owner, also when
    // ownerIsOwnObject is false. The team then comes only from SetTeamOwner.
    player_ = ownerIsOwnObject ? nullptr : Owner().GetInParents<MPPlayer>();
    owner_ = player_ ? player_->Owner() : Owner();
    EventBus::ListenOn(*owner_, *this, "OnSetTeamOwner", [this](int32_t team, bool) { SetTeamOwner(team); });
    EventBus::ListenOn(*owner_, *this, "OnAlarm", [this](bool isOn) { isAlarmed_ = isOn; });
    if (registerDeath) EventBus::ListenOn(*owner_, *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { Show(false); });
    if (registerRespawn) EventBus::ListenOn(*owner_, *this, "OnRespawn", [this] { Show(true); });
}

void MiniMapSceneObject::OnStart() {
    MiniMapHandler* handler = MiniMapHandler::Instance();
    if (!handler) return;
    // The enemy icon is not handed over here. OnFrame swaps it in once the colour says enemy.
    icon_ = handler->RegisterMapObject({.Owner = owner_,
                                        .Icon = customIcon.empty() ? friendlyIcon : customIcon,
                                        .RotateWithObject = rotateWithObject,
                                        .Up = up,
                                        .Rotation = iconOffsetRotation,
                                        .Size = iconSize,
                                        .Order = order,
                                        .ClampIcon = clampIcon,
                                        .HideDistance = hideDistance});
    if (!isSpawnZone) return;
    // The button sits on the icon's own object, so Show switches both together.
    spawnButton_ = icon_->Owner().Add<ui::Button>();
    spawnButton_->Clicked.Add(this, [this] { Spawn(); });
}

void MiniMapSceneObject::Show(bool isShown) {
    // Before OnStart has registered the icon, and in a scene without a map, there is nothing to
    // switch.
    if (icon_) icon_->Owner().SetActive(isShown);
}
void MiniMapSceneObject::OnEnable() { Show(true); }
void MiniMapSceneObject::OnDisable() { Show(false); }

void MiniMapSceneObject::OnDestroy() {
    MiniMapHandler* handler = MiniMapHandler::Instance();
    if (icon_ && handler) handler->UnregisterMapObject(*icon_);
}

// Whose it is

void MiniMapSceneObject::SetTeamOwner(int32_t teamNumber) {
    // The new team is stored before LoseZone runs, which compares the local player with it. When a
    // zone goes from team 1 to team 2, a player of team 1 loses the choice and one of team 2 keeps
    // it. The same team once more changes nothing.
    if (std::exchange(teamNumber_, teamNumber) != teamNumber && isSpawnZone) LoseZone();
}

Color MiniMapSceneObject::ColorNow() const {
    const ui::Theme& theme = ui::Theme::Current();
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    const bool isFriend = local && local->TeamNumber() == teamNumber_;
    // The fixed colour counts only together with a custom icon and goes before team and
    // friendship.
    if (!customIcon.empty() && customColor) return *customColor;
    if (!customIcon.empty()) {
        const bool isOpponent = player_ && player_ != local;  // where there are no teams
        if (teamNumber_ < 1) return isOpponent ? theme.bad : theme.text;
        return teamColorCustomIcon ? TeamLook::OfTeam(teamNumber_) : isFriend ? theme.blue : theme.bad;
    }
    // Without a master the cast gives null, so nobody is an enemy unless overrideType forces it.
    const bool isScored = dynamic_cast<const MPDMMaster*>(MPMaster::Instance());
    const bool isEnemy = overrideType == OverrideType::None ? isScored && (!MPTeamManager::Exists() || !isFriend)
                                                            : overrideType == OverrideType::ForcedEnemy;
    return isEnemy ? theme.bad : theme.blue;
}

void MiniMapSceneObject::OnFrame() {
    // A player's team is read each frame and replaces whatever SetTeamOwner stored, without going
    // through LoseZone.
    if (player_) teamNumber_ = player_->TeamNumber();
    if (!icon_) return;
    const Color color = ColorNow();
    constexpr double Blink = 0.25;  // s
    // Lit for the first half of each 0.5 s: at 10.6 s the remainder is 0.1, so it is lit, and at
    // 10.8 s it is 0.3, so it is not.
    const bool isLit = isAlarmed_ && std::fmod(GetStage().Time.Now().Elapsed, 2 * Blink) < Blink;
    icon_->SetColor(isLit ? ui::Theme::Current().accent : color);
    // This compares the colour without the blinking, so an alarm does not change the picture.
    if (customIcon.empty())
        Ref(icon_->Owner().Get<ui::Image>())->icon = color == ui::Theme::Current().bad ? enemyIcon : friendlyIcon;
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    if (spawnButton_) spawnButton_->SetEnabled(local && !local->IsAlive() && local->TeamNumber() == teamNumber_);
}

// Spawn zones

void MiniMapSceneObject::LoseZone() {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    Respawner* respawner = local ? local->Owner().Get<Respawner>() : nullptr;
    // True only if there is a local player, so the next line uses local without a check.
    const bool isChosen = respawner && respawner->chosenGrouping == spawnGrouping;
    if (isChosen && local->TeamNumber() != teamNumber_) respawner->chosenGrouping.reset();
}

void MiniMapSceneObject::Spawn() {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    Respawner* respawner = local ? local->Owner().Get<Respawner>() : nullptr;
    const auto place = respawner ? SpawnPoint::FindPlacement(&local->Owner(), spawnGrouping) : std::nullopt;
    // A click that finds no place leaves both the player and the earlier choice as they were.
    if (!place) return;
    if (syncRespawnerGrouping) respawner->chosenGrouping = spawnGrouping;
    respawner->Respawn(place->Position, place->Rotation, /*transformChange=*/true);
}

}  // namespace game
