#pragma once

#include "engine/input/Buttons.h"
#include "engine/ui/Elements.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

// Fades its element in whenever that becomes active, and out on request. It goes by real time, so also in a pause.
class Panel : public Component {
public:
    bool isModal = false;  // when it appears, a control outside of it loses the focus

    void Show();
    void Hide();  // the pointer passes it at once; its object is deactivated when it has faded
    void SetShown(bool isShown) { isShown ? Show() : Hide(); }
    bool IsShown() const { return Owner().IsActive() && !isLeaving_; }
    bool IsLeaving() const { return isLeaving_; }
    bool IsFading() const { return IsActiveAndEnabled() && (isLeaving_ || faded_ < 1); }
    float Opacity() const;

    void OnEnable() override;
    void OnDisable() override { isLeaving_ = false; }
    void OnFrame() override;

private:
    float faded_ = 1;  // 0 is gone
    bool isLeaving_ = false;
};

// The keys that a scene knows. Each of `toggles` hides the list, also for later visits, and brings it back. After a minute it
// goes by itself. In a window that is higher than wide it lies above what stands beside it.
class KeyList final : public Component {
public:
    Ref<SceneObject> keys;
    Ref<SceneObject> reminder;  // says for some seconds how to get the list back; may be missing
    std::vector<Key> toggles;
    std::string hiddenKey;  // the preference that says whether a player has hidden it

    void OnStart() override;
    void OnFrame() override;

private:
    void SetShown(bool isShown);

    float secondsShown_ = 0, secondsToRemind_ = 0;
};

// Moves a corner below or above what stands between it and its border of the screen.
void KeepOffNeighbours(SceneObject& corner);

// A short message that goes by itself.
class Toast final : public Panel {
public:
    Ref<Label> label;
    Ref<Image> icon;  // may be missing

    bool keepsOffControls = false;  // it moves to another side of the screen when it would lie on one

    void Say(std::string text, Tone tone = Tone::Text, std::optional<float> seconds = {});  // the theme's time, unless said
    void OnFrame() override;

private:
    void MakeRoom();

    std::optional<float> secondsLeft_;  // none when it was not shown by Say
};

// Toasts one below the other, the newest last.
class ToastColumn final : public Component {
public:
    Ref<Toast> original;
    bool newestFirst = false;  // instead

    Toast& Say(std::string text, Tone tone = Tone::Text, std::optional<float> seconds = {});
    void OnFrame() override;
};

}  // namespace engine::ui
