#include "game/dealing/screens/UIMasterControl.h"

#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/dealing/screens/ResultControl.h"

namespace game {

static constexpr const char* End = "End";  // s, as the player has it

COMPONENT(UIMasterControl) {
    using T = UIMasterControl;
    field("time_for_one_game_min", &T::time_for_one_game_min).Range(1, 24 * 60).Unit("min");
    field("MainGameSceneNameArr", &T::MainGameSceneNameArr).Help("The scenes that show the time that is left. None: any");
    field("result", &T::result).Help("Inactive, until the time is over");
}

SCREEN(UIMasterControl) {
    const ui::Box corner = screen.Corner(ui::Corner::Top);
    self.panel = corner.Panel();
    self.game_time_txt = corner.Plate().Title({});
    corner.Object().SetActive(false);
}

void UIMasterControl::OnStart() {
    remainingTime = static_cast<float>(time_for_one_game_min) * 60;
    const std::string scene = Owner().GetScene() ? Owner().GetScene()->Name() : "";
    panel->SetShown(MainGameSceneNameArr.empty() ||
                    std::ranges::find(MainGameSceneNameArr, scene) != MainGameSceneNameArr.end());
}

// A player's properties go with him into the next street, which has a time of its own.
void UIMasterControl::OnDisable() {
    RoomTable changed;
    changed.Set(End, {});
    RoomClient::SetPlayerProperties(changed);
}

void UIMasterControl::OnFrame() {
    if (remainingTime <= 0) return;
    const bool isWithOthers = RoomClient::CurrentRoom() && RoomClient::IsConnected();
    if (!isWithOthers) ownEnd_.reset();
    else if (!ownEnd_) ownEnd_ = static_cast<int32_t>(RoomClient::ServerTime() + remainingTime);
    remainingTime = isWithOthers ? static_cast<float>(AgreeOnEnd() - RoomClient::ServerTime())
                                 : remainingTime - GetStage().Time.Now().Delta;
    remainingTime = std::max(0.0f, remainingTime);
    ShowTime();
    if (remainingTime == 0 && result) result->Owner().SetActive(true);
}

// The earliest one that anybody has said. Nobody can take more than a moment from another player.
int32_t UIMasterControl::AgreeOnEnd() const {
    constexpr int32_t Moment = 60;  // s
    int32_t end = *ownEnd_;
    for (const Ref<RoomPlayer>& player : RoomClient::Players()) {
        const int32_t said = player->Properties().Get<int32_t>(End).value_or(end);
        if (said > *ownEnd_ - Moment) end = std::min(end, said);
    }
    if (RoomClient::LocalPlayer()->Properties().Get<int32_t>(End) != end) {
        RoomTable changed;
        changed.Set(End, end);
        RoomClient::SetPlayerProperties(changed);
    }
    return end;
}

void UIMasterControl::ShowTime() {
    constexpr float LastSeconds = 10;
    const int seconds = static_cast<int>(remainingTime);
    game_time_txt->text = fmt::format("{:02}:{:02}", seconds / 60, seconds % 60);
    if (remainingTime < LastSeconds) game_time_txt->color = ui::Theme::Current().Of(ui::Tone::Bad);
}

}  // namespace game
