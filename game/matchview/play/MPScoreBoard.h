#pragma once

#include "engine/scene/SceneObject.h"
#include "game/matchview/play/ScoreTable.h"

namespace engine::ui {
class Box;
class Panel;
}  // namespace engine::ui

namespace game {

// The players of a scored mode with their statistics, by teams. It shows while Tab is held, and while the match holds its
// players; the clock stands above it. The crosshair and the chat are hidden meanwhile: it raises "ActivateChat" (bool).
class MPScoreBoard final : public Component {
public:
    std::vector<std::string> visibleStatNames{"Ping", "Score", "Frags", "Deaths", "Shots"};
    std::string orderBy = "Score";  // whoever has most of it stands on top
    bool useImmediateGUI = false;   // drawn anew in each frame, over the whole height of the screen

    Ref<ui::Panel> panel;
    Ref<SceneObject> teams;

    static bool UseScoreBoard();  // the mode counts points
    bool ShowScore() const { return isShown_; }

    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override { SetShowScore(false); }

private:
    bool IsWanted() const;
    void SetShowScore(bool isShown);
    void Build();

    bool isShown_ = false;
    std::vector<ScoreTable> built_;
};

void AddScoreTable(const ui::Box& parent, const ScoreTable& table, const std::vector<std::string>& statNames);
// In this frame only.
void DrawScores(const std::vector<ScoreTable>& tables, const std::vector<std::string>& statNames);

}  // namespace game
