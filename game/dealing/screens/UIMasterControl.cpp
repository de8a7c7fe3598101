#include "game/dealing/screens/UIMasterControl.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/dealing/screens/ResultControl.h"

namespace game {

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

void UIMasterControl::OnFrame() {
    if (remainingTime <= 0) return;
    remainingTime = std::max(0.0f, remainingTime - GetStage().Time.Now().Delta);
    ShowTime();
    if (remainingTime == 0 && result) result->Owner().SetActive(true);
}

void UIMasterControl::ShowTime() {
    constexpr float LastSeconds = 10;
    const int seconds = static_cast<int>(remainingTime);
    game_time_txt->text = fmt::format("{:02}:{:02}", seconds / 60, seconds % 60);
    if (remainingTime < LastSeconds) game_time_txt->color = ui::Theme::Current().Of(ui::Tone::Bad);
}

}  // namespace game
