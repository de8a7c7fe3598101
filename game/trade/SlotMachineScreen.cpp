/*
 * Shows the figures of the machine in use and passes the clicks on to it. It keeps no state of its
 * own: in each frame it looks up SlotMachineManager::inUse, hides the panel if there is none, and
 * otherwise copies the numbers and the words into its labels. The buttons call the same methods as
 * the machine's keys.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/screens/Money.h"
#include "game/trade/SlotMachineManager.h"

namespace game {

// Beside the slot machine that the local player uses: the stake, what he has won, and the buttons.
class SlotMachineScreen final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Label> funds, currentBetValueText, lastWinValueText, textsText;
    Ref<ui::Button> spin, raise, most, leave;

    void OnCreate() override {
        // The machine is looked up at the click and not kept, since the player may go from one to
        // another. These handlers do not test for null: they count on the panel being shown only
        // while a machine is in use.
        spin->Clicked.Add(this, [] { (*SlotMachineManager::inUse)->Pull(); });
        raise->Clicked.Add(this, [] { (*SlotMachineManager::inUse)->Raise(); });
        most->Clicked.Add(this, [] { (*SlotMachineManager::inUse)->RaiseToMost(); });
        leave->Clicked.Add(this, [] { (*SlotMachineManager::inUse)->Close(); });
    }

    void OnFrame() override {
        const SlotMachineManager* machine = SlotMachineManager::inUse->Get();
        panel->SetShown(machine != nullptr);
        if (!machine) return;
        funds->text = MoneyText(machine->Funds());
        currentBetValueText->text = MoneyText(machine->CurrentBet());
        lastWinValueText->text = MoneyText(machine->LastWin());
        textsText->text = machine->Cheer();
        // Leave is locked as well while the reels turn, just as the machine ignores its keys then.
        for (const Ref<ui::Button>& button : {spin, raise, most, leave}) button->interactable = !machine->IsSpinning();
    }
};
COMPONENT(SlotMachineScreen) {}

SCREEN(SlotMachineScreen) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom), plate = corner.Plate();
    corner.Get<ui::Rect>().maxSize.x = INFINITY;  // it lies below the reels, which must be seen
    self.panel = corner.Panel();
    const ui::Box row = plate.Columns();
    const ui::Box figures = row.Column(), words = row.Column(), buttons = row.Row();
    figures.Get<ui::Rect>().size.x = words.Get<ui::Rect>().size.x = 1.5f * ui::Theme::Current().fieldWidth;
    self.currentBetValueText = figures.Figure("Stake", "toll");
    self.lastWinValueText = figures.Figure("Last win", "emoji_events");
    self.funds = words.Figure("You have", "paid");
    self.textsText = words.Text({}, ui::Tone::Accent);
    self.leave = buttons.Button("Leave");
    self.raise = buttons.Button("Raise");
    self.most = buttons.Button("Highest");
    self.spin = buttons.MainButton("Spin");
    ui::KeyWords::Set(plate.Note({}),
                      "{Enter|RightTrigger} spins, {Space} raises the stake, {Tab} takes the highest, {F|West} leaves.");
    // Hidden from the start, until OnFrame finds a machine in use.
    self.panel->Owner().SetActive(false);
}

}  // namespace game
