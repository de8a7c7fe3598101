#pragma once

#include "engine/scene/SceneObject.h"
#include "game/screens/Attention.h"

#include <optional>
#include <span>

namespace engine::ui {
class Image;
class Label;
class Panel;
class Slot;
}  // namespace engine::ui

namespace game {

// Up to eight choices in a ring. It is open while a button is held: the mouse or a stick points at one, and letting go takes
// it. It has the attention meanwhile.
class ChoiceWheel final : public Component {
public:
    struct Choice {
        std::string Icon, Name, Note;
        Ref<const SceneObject> Model;  // in place of the icon
    };
    static constexpr size_t MostChoices = 8;

    Ref<SceneObject> ring;
    Ref<ui::Panel> panel;
    Ref<ui::Label> name, note;
    Ref<ui::Image> needle;

    // Above, below, to the right, to the left, and then between these; three stand equally far apart. They may change while it
    // is open.
    void SetChoices(std::vector<Choice> choices);
    void Open();
    bool IsOpen() const { return static_cast<bool>(attention_); }
    void Close();
    std::optional<size_t> Chosen() const { return chosen_; }  // also after it has closed
    bool WasPressed(DeviceButton button) const { return attention_.WasPressed(button); }

    void OnFrame() override;
    void OnDisable() override { Close(); }

private:
    float DirectionOf(size_t choice) const;
    void Point();

    std::vector<Choice> choices_;
    std::vector<Ref<ui::Slot>> slots_;
    std::optional<size_t> chosen_;
    Vec2 way_{0, 0};  // from the middle to where the player points, at most 1 long
    Attention attention_;
};

}  // namespace game
