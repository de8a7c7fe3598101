#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <optional>
#include <string>
#include <vector>

namespace engine::ui {
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class ResultControl2;

// The time that a game in the street takes. At its end comes the result. Friends who come within a minute of each other end
// together.
class UIMasterControl final : public Component {
public:
    int32_t time_for_one_game_min = 10;
    std::vector<std::string> MainGameSceneNameArr;  // the scenes that show the time; none: any
    Ref<ResultControl2> result;
    float remainingTime = 0;  // s

    Ref<ui::Panel> panel;
    Ref<ui::Label> game_time_txt;

    void OnStart() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    int32_t AgreeOnEnd() const;
    void ShowTime();

    std::optional<int32_t> ownEnd_;  // s, by RoomClient::ServerTime(), if nobody else were there
};

}  // namespace game
