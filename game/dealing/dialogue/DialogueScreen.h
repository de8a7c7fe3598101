#pragma once

#include "game/dealing/dialogue/DialogueManager.h"
#include "game/screens/Attention.h"

namespace engine::ui {
class Button;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

// Beside a DialogueManager. It shows what is said to the player, and his answers: buttons that also have number keys. Escape
// ends the conversation.
class DialogueScreen final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Label> speaker, line;
    std::vector<Ref<ui::Button>> answers;

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { Close(); }

private:
    void ShowLine();
    void Close();
    void Answer(size_t number);
    void BeginToWait();
    void WaitForRest();

    Ref<DialogueManager> manager_;
    Attention attention_;
    double changedAt_ = 0;  // s; a line came, or the last one went
    double restsAt_ = 0;    // s; keys count again from then on
};

}  // namespace game
