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
    for (size_t i = 0; i < answers.size(); ++i) answers[i]->Clicked.Add(this, [this, i] { Answer(i); });
}

void DialogueScreen::ShowLine() {
    if (!panel->IsShown()) attention_ = Attention::Take();
    speaker->text = manager_->Speaker();
    line->text = manager_->Line();
    const std::vector<std::string> texts = manager_->Answers();
    for (size_t i = 0; i < answers.size(); ++i) {
        answers[i]->Unfocus();  // the next answers begin with the first one
        answers[i]->interactable = false;
        answers[i]->Owner().SetActive(i < texts.size());
        if (i < texts.size()) answers[i]->label->text = fmt::format("{}. {}", i + 1, texts[i]);
    }
    panel->Show();
    BeginToWait();
}

void DialogueScreen::Close() {
    attention_.GiveBack();
    panel->Hide();
}

// Whoever still taps the key of his last answer has not read what is new. So keys and buttons answer once he has let them rest
// for a moment, or has had the time to read it. Until then no key draws a weapon either.
void DialogueScreen::BeginToWait() {
    changedAt_ = GetStage().Time.Now().Elapsed;
    WaitForRest();
}

void DialogueScreen::WaitForRest() {
    constexpr double Moment = 0.7, ToRead = 2;  // s
    restsAt_ = std::min(GetStage().Time.Now().Elapsed + Moment, changedAt_ + ToRead);
}

void DialogueScreen::OnFrame() {
    if (!attention_) return;
    const auto isPressed = [this](DeviceButton button) { return attention_.WasPressed(button); };
    const auto keyOf = [](size_t answer) { return static_cast<Key>(static_cast<size_t>(Key::Digit1) + answer); };
    size_t number = 0;
    while (number < answers.size() && !isPressed(keyOf(number))) ++number;
    const bool isKey = number < answers.size();
    const bool hasRested = GetStage().Time.Now().Elapsed > restsAt_;
    if (!hasRested && (isKey || isPressed(Key::Return) || isPressed(PadButton::South))) WaitForRest();
    if (!panel->IsShown()) {
        if (hasRested) attention_.GiveBack();
        return;
    }
    for (const Ref<ui::Button>& answer : answers) answer->interactable = hasRested;
    if (isKey && hasRested) Answer(number);
    else if (isPressed(Key::Escape)) manager_->TurnAway();
}

void DialogueScreen::Answer(size_t number) {
    manager_->Choose(number);
    if (panel->IsShown()) return;
    attention_ = Attention::Take(Attention::Mouse::TurnsView);
    BeginToWait();
}

}  // namespace game
