#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace engine::ui {
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class ResultControl2;

// The time that a game in the street takes. At its end comes the result.
class UIMasterControl final : public Component {
public:
    int32_t time_for_one_game_min = 10;
    std::vector<std::string> MainGameSceneNameArr;  // the scenes that show the time; none: any
    Ref<ResultControl2> result;
    float remainingTime = 0;  // s

    Ref<ui::Panel> panel;
    Ref<ui::Label> game_time_txt;

    void OnStart() override;
    void OnFrame() override;

private:
    void ShowTime();
};

}  // namespace game
