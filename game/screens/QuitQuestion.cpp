/*
 * Holds back the end of the program while the player is told what would be lost by it. The part at
 * the bottom hooks HoldsBack into the quit event, HoldsBack starts Ask as a routine, and Ask
 * either quits by itself or fills the text and shows the dialog.
 */
#include "game/screens/QuitQuestion.h"

#include "engine/base/RunPart.h"
#include "engine/net/Friends.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(QuitQuestion) {}

SCREEN(QuitQuestion) {
    const ui::Box dialog = screen.Dialog("Quit the game?");
    self.loss = dialog.Paragraph({});
    self.quit = dialog.FooterButton("Quit");
    self.quit->leadsOut = true;
    self.cancelButton = dialog.MainButton("Stay");
    self.panel = dialog.Panel();
}

void QuitQuestion::OnCreate() {
    UIBaseDialog::OnCreate();
    quit->Clicked.Add(this, [] { Application::Current().Quit(); });
}

bool QuitQuestion::HoldsBack() {
    if (!Stage::Current().IsPlaying())
        return false;  // nobody can be in a scene that is edited, and this would be saved with it
    static PerPeer<Ref<QuitQuestion>> question;
    if (!*question) *question = Stage::Current().Create("Quit question").Add<QuitQuestion>();
    QuitQuestion& self = **question;
    // A request that comes while the dialog is up or Ask still runs goes through, which lets a
    // second one end the program.
    if (self.IsShown() || self.work_.Running()) return false;
    self.work_ = self.StartRoutine(self.Ask());
    return true;
}

Routine QuitQuestion::Ask() {
    loss->text.clear();
    OnLookForLoss->Raise(loss->text);
    bool hasGuests = false;
    // A loss that a listener has named already skips the wait for this search.
    if (loss->text.empty()) co_await Friends::FindGuests(hasGuests);
    if (hasGuests) loss->text = "Friends are in your game: it ends for them, too.";
    if (loss->text.empty()) Application::Current().Quit();
    else Show();
}

namespace {

class QuitPart : public RunPart {
public:
    void AfterLoad() override {
        Application::Current().OnPlayerQuits.Add([](QuitRequest& request) { request.HoldBack |= QuitQuestion::HoldsBack(); });
    }
};
RUN_PART(QuitPart, 77, "");

}  // namespace

}  // namespace game
