#include "game/screens/Dialogs.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace game {

void UIBaseDialog::OnCreate() {
    cancelButton->Clicked.Add(this, [this] { Hide(); });
}

void UIBaseDialog::Show() {
    attention_ = Attention::TakeAll();  // again, since something else may have opened after it
    panel->Show();
}

void UIBaseDialog::Hide() {
    attention_.GiveBack();
    panel->Hide();
}

void UIBaseDialog::OnFrame() {
    if (attention_.WasPressed(Key::Escape)) Hide();
}

void UIPause::OnFrame() {
    if (!IsShown() && Attention::WasPressedInPlay(Key::Escape)) Show();
    else UIBaseDialog::OnFrame();
}

// A sentence

COMPONENT(UIPopup) {}

SCREEN(UIPopup) {
    const ui::Box dialog = screen.Dialog("Notice");
    self.messageText = dialog.Paragraph({});
    self.cancelButton = dialog.MainButton("Close");
    self.panel = dialog.Panel();
}

void UIPopup::OnCreate() {
    UIBaseDialog::OnCreate();
    if (!*instance) *instance = this;
}

void UIPopup::Say(std::string message) {
    if (!*instance) return Log::Error("\"{}\" can't be shown: the scene has no UIPopup", message);
    (*instance)->messageText->text = std::move(message);
    (*instance)->Show();
}

// A question

COMPONENT(UIConfirmation) {}

SCREEN(UIConfirmation) {
    const ui::Box dialog = screen.Dialog("Are you sure?");
    self.messageText = dialog.Paragraph({});
    self.cancelButton = dialog.BackButton("Cancel");
    self.confirmButton = dialog.MainButton("Yes");
    self.panel = dialog.Panel();
}

void UIConfirmation::OnCreate() {
    UIBaseDialog::OnCreate();
    if (!*Instance) *Instance = this;
    confirmButton->Clicked.Add(this, [this] {
        Hide();
        std::exchange(onConfirm_, {})();  // it may ask the next question
    });
}

void UIConfirmation::Ask(std::string message, std::function<void()> onConfirm) {
    if (!*Instance) return Log::Error("\"{}\" can't be asked: the scene has no UIConfirmation", message);
    (*Instance)->messageText->text = std::move(message);
    (*Instance)->onConfirm_ = std::move(onConfirm);
    (*Instance)->Show();
}

}  // namespace game
