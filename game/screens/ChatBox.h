#pragma once

#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/screens/Attention.h"

#include <deque>

namespace engine::ui {
class Label;
class Panel;
class TextField;
}  // namespace engine::ui

namespace game {

// Lines of chat at the left, and the field for one's own. A key opens it, Return sends and closes, Escape closes. What
// the lines look like, who hears them and what may be said is each chat's own business.
class ChatBox final : public Component {
public:
    static constexpr size_t MostLines = 300;

    Key openKey = Key::T;
    bool staysOpen = false;  // after each line; an empty one closes it
    bool showsNews = true;   // new lines show for a while, also while it is closed
    float height = 0;        // that it stands at, as a share of the screen's: other things may lie in the corner

    Ref<SceneObject> extras;  // above the lines while it is open, for whatever else a chat has
    Ref<ui::Label> history;
    Ref<ui::TextField> field;
    Ref<ui::Panel> panel;
    Event<const std::string&> OnLine;  // the player has written it; there are no blanks around it

    // It counts colour marks, so what players have written goes through ui::Harmless. The box shows for a while.
    void AppendMessage(std::string line);
    void SetLines(std::deque<std::string> lines);  // instead of all there were
    void Clear();
    void Open();
    void Close();
    bool IsOpen() const { return static_cast<bool>(attention_); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void BeginLine();
    void TypeByPad();
    void KeepFocus();
    void ShowLines();
    void SetLogHeight(float height) const;  // at least

    std::deque<std::string> lines_;
    Attention attention_;
    double shownUntil_ = 0;
    bool isPressed_ = false;  // somewhere beside the field
};

}  // namespace game
