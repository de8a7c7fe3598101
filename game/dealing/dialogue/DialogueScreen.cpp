#include "game/dealing/dialogue/DialogueScreen.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/FocusKeys.h"
#include "engine/ui/KeyWords.h"

namespace game {

COMPONENT(DialogueScreen) {}

SCREEN(DialogueScreen) {
    constexpr int MostAnswers = 9;  // as many as there are number keys
    const ui::Box corner = screen.Corner(ui::Corner::Bottom), plate = corner.Plate();
    corner.Get<ui::Rect>().maxSize.x = ui::Theme::Current().widestPage;
    self.panel = corner.Panel();
    self.speaker = plate.Heading({});
    self.line = plate.Paragraph({});
    for (int i = 0; i < MostAnswers; ++i) self.answers.emplace_back(plate.Button({}));
    ui::KeyWords::Set(plate.Note({}), "{Escape} walks away.");
    self.answers.front()->isEntry = true;
    ui::FocusKeys& keys = corner.Object().Add<ui::FocusKeys>();
    keys.isInPlay = keys.isQuestion = true;
    corner.Object().SetActive(false);
}

void DialogueScreen::OnCreate() {
    manager_ = Owner().Get<DialogueManager>();
    manager_->OnLine.Add(this, [this] { ShowLine(); });
    manager_->OnEnd.Add(this, [this] { Close(); });
    for (size_t i = 0; i < answers.size(); ++i) answers[i]->Clicked.Add(this, [this, i] { manager_->Choose(i); });
}

void DialogueScreen::ShowLine() {
    if (!panel->IsShown()) attention_ = Attention::Take();
    speaker->text = manager_->Speaker();
    line->text = manager_->Line();
    const std::vector<std::string> texts = manager_->Answers();
    for (size_t i = 0; i < answers.size(); ++i) {
        answers[i]->Unfocus();  // the next answers begin with the first one
        answers[i]->Owner().SetActive(i < texts.size());
        if (i < texts.size()) answers[i]->label->text = fmt::format("{}. {}", i + 1, texts[i]);
    }
    panel->Show();
}

void DialogueScreen::Close() {
    attention_.GiveBack();
    panel->Hide();
}

void DialogueScreen::OnFrame() {
    if (!panel->IsShown()) {
        if (attention_ && GetStage().Time.Now().Elapsed > quietUntil_) attention_.GiveBack();
        return;
    }
    for (size_t i = 0; i < answers.size(); ++i) {
        if (attention_.WasPressed(static_cast<Key>(static_cast<size_t>(Key::Digit1) + i))) return Answer(i);
    }
    if (attention_.WasPressed(Key::Escape)) manager_->TurnAway();
}

// Whoever taps the last answer's key once too often draws no weapon by it.
void DialogueScreen::Answer(size_t number) {
    constexpr double Moment = 0.7;  // s
    manager_->Choose(number);
    if (panel->IsShown()) return;
    attention_ = Attention::Take(Attention::Mouse::TurnsView);
    quietUntil_ = GetStage().Time.Now().Elapsed + Moment;
}

}  // namespace game
