#pragma once

#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/screens/Attention.h"

namespace game {

// A question or an answer in front of everything else, which is dark meanwhile. It has the attention while it is open; Escape
// and its own button close it.
class UIBaseDialog : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Button> cancelButton;

    virtual void Show();
    virtual void Hide();
    bool IsShown() const { return static_cast<bool>(attention_); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { attention_.GiveBack(); }

private:
    Attention attention_;
};

// Escape opens it while somebody plays: to pause, or to leave.
class UIPause : public UIBaseDialog {
public:
    void OnFrame() override;
};

// One sentence that the player has to have seen. Any screen shows it: UIPopup::Say("No servers available");
class UIPopup final : public UIBaseDialog {
public:
    static inline PerPeer<Ref<UIPopup>> instance;  // the first one
    Ref<ui::Label> messageText;

    static void Say(std::string message);  // a later one takes the place of an earlier one

    void OnCreate() override;
};

// Asks before something is done.
class UIConfirmation final : public UIBaseDialog {
public:
    static inline PerPeer<Ref<UIConfirmation>> Instance;
    Ref<ui::Label> messageText;
    Ref<ui::Button> confirmButton;

    static void Ask(std::string message, std::function<void()> onConfirm);

    void OnCreate() override;

private:
    std::function<void()> onConfirm_;
};

}  // namespace game
