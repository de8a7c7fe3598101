#include "game/matchview/play/MPNameTag.h"

#include "engine/base/Screen.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Theme.h"
#include "game/character/EventBus.h"
#include "game/match/MP3DUtility.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPTeamManager.h"
#include "game/matchview/TeamLook.h"
#include "game/screens/WorldLabel.h"

namespace game {

COMPONENT(MPNameTag) {
    using T = MPNameTag;
    field("text", &T::text).Help("Below it, at the height of the tag");
    field("useImmediateDrawing", &T::useImmediateDrawing).Help("Always of one size on the screen, instead of that label");
    field("guiOutline", &T::guiOutline).ShowIf("useImmediateDrawing");
    field("guiDropShadow", &T::guiDropShadow).ShowIf("useImmediateDrawing");
    field("worldHeightOffset", &T::worldHeightOffset).Range(0, 100).Unit("m");
    field("maxViewDistance", &T::maxViewDistance).Range(0, 100000).Unit("m").Help("From the camera; 0: any");
    field("visible", &T::visible);
    field("visibleThroughObstacles", &T::visibleThroughObstacles);
    field("fadeOutSpeed", &T::fadeOutSpeed).Range(0, 1000).Help("Share of what is left, per second");
    field("fadeInSpeed", &T::fadeInSpeed).Range(0, 1000).Help("Share of what is left, per second");
    field("autoColoringType", &T::autoColoringType);
    field("defaultColor", &T::defaultColor);
}

void MPNameTag::OnStart() {
    player_ = Owner().GetInParents<MPPlayer>();
    character_ = player_ ? player_->Owner() : Owner().Root();
    if (text) text->Owner().SetLocalPosition(Up * worldHeightOffset);
    EventBus::ListenOn(*character_, *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) {
        constexpr float Delay = 1;  // s; one still sees who it was
        CallLater(*this, Delay, [this] { visible = player_ && player_->IsAlive(); });
    });
    EventBus::ListenOn(*character_, *this, "OnRespawn", [this] {
        alpha_ = 0;
        visible = true;
    });
}

Vec3 MPNameTag::Place() const { return Owner().Position() + Up * worldHeightOffset; }

Color MPNameTag::ColorOf(int teamNumber) const {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    const ui::Theme& theme = ui::Theme::Current();
    if (MPTeamManager::Exists() && teamNumber < 1) return {1, 1, 1, 1};
    if (autoColoringType == AutoColoringType::FriendlyOrEnemy)
        return local && local->TeamNumber() == teamNumber ? theme.blue : theme.bad;
    const bool hasTeamColor = autoColoringType == AutoColoringType::TeamColors && MPTeamManager::Exists();
    return hasTeamColor ? TeamLook::OfTeam(teamNumber) : defaultColor;
}

// The name tells nothing of somebody whose head is hidden, also where it would stand out above a wall or a dune.
bool MPNameTag::IsSeen(const Vec3& cameraPosition) const {
    constexpr float Eyes = 1.6f;  // m
    if (maxViewDistance > 0 && Distance(cameraPosition, Owner().Position()) > maxViewDistance) return false;
    const uint32_t cover = Layers::MaskOf({"Default", "Ground"});
    return visibleThroughObstacles || MP3DUtility::InLineOfSight(cameraPosition, *character_, Up * Eyes, cover);
}

// Rounding would stop it short of both ends at high frame rates, so it goes by itself to where one sees no difference.
void MPNameTag::Fade(float target) {
    constexpr float Least = 0.01f;
    const float speed = target > alpha_ ? fadeInSpeed : fadeOutSpeed;
    alpha_ += (target - alpha_) * std::clamp(GetStage().Time.Now().Delta * speed, 0.0f, 1.0f);
    if (std::abs(target - alpha_) < Least) alpha_ = target;
}

void MPNameTag::OnLateFrame() {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const std::optional<Vec3> pixel = MP3DUtility::OnScreen(camera, Place());
    const Vec2 size(Screen::Size());
    const bool isOnScreen = pixel && pixel->x >= 0 && pixel->y >= 0 && pixel->x <= size.x && pixel->y <= size.y;
    if (isOnScreen) Fade(visible && MPLocalPlayer::Instance() && IsSeen(camera->Owner().Position()) ? 1.0f : 0.0f);
    else alpha_ = 0;  // he may be behind something by the time the player looks there again
    const bool isShown = isOnScreen && alpha_ > 0;
    if (text) text->Owner().SetActive(isShown && !useImmediateDrawing);
    if (!isShown) return;

    name_ = player_ ? MPPlayer::GetName(player_->ID) : character_->Name();
    if (useImmediateDrawing || !text) return Draw(*pixel);
    text->label->text = ui::Harmless(name_);
    text->label->color = ColorOf(player_ ? player_->TeamNumber() : 0);
    text->label->Owner().Get<ui::Rect>()->opacity = alpha_;
}

void MPNameTag::Draw(const Vec3& pixel) const {
    const ui::Theme& theme = ui::Theme::Current();
    const Color color = ColorOf(player_ ? player_->TeamNumber() : 0);
    const ui::LabelLook look{
        .text = name_, .color = ui::WithOpacity(color, alpha_), .size = theme.textSize, .hasRim = guiOutline};
    const Vec2 place(pixel);
    if (guiDropShadow) {
        const float far = guiOutline ? 2 : 1;  // pixels, so that the outline doesn't cover it
        ui::LabelLook shadow = look;
        shadow.color = ui::WithOpacity(theme.rim, alpha_ * alpha_ / 2);  // it goes before the name does
        ui::ShowLabel(place + Vec2(far, -far), shadow, {0.5f, 0});
    }
    ui::ShowLabel(place, look, {0.5f, 0});
}

}  // namespace game
