#include "game/world/WorldScreen.h"

#include "engine/input/KeyNames.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "engine/ui/PersonalControls.h"
#include "game/rig/FigureKeys.h"
#include "game/rig/InputHandler.h"
#include "game/screens/Attention.h"
#include "game/screens/QuitQuestion.h"
#include "game/screens/WarningTextManager.h"
#include "game/world/CustomNetManager.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

void WorldScreen::OnCreate() {
    stay->Clicked.Add(this, [this] { Ask(false); });
    leave->Clicked.Add(this, [this] {
        Ask(false);
        OnLeave->HasListeners() ? OnLeave->Raise() : Application::Current().Quit();
    });
    quit->Clicked.Add(this, [] { Application::Current().Quit(); });
    QuitQuestion::OnLookForLoss->Add(this, [](std::string& loss) { loss += LossOfOthers(); });
}

void WorldScreen::OnFrame() {
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    const bool plays = player, wantsMenu = std::exchange(input->escapeMenuInput, false);
    waiting->SetShown(!plays && NetworkClient::IsActive());
    const Situation* now = plays ? player->Owner().Get<Situation>() : nullptr;
    // In a vehicle they mean something else, and to the dead nothing.
    keys->SetShown(plays && Attention::IsFree() && !(now && now->inCar) && !player->IsDead());
    if (!asking_ && plays && wantsMenu && !ui::Control::TookEscape()) Ask(true);
    else if (asking_ && (!plays || asking_.WasPressed(Key::Escape))) Ask(false);
    if (asking_) ShowConsequences();
    if (!plays) EndVisit();
    else if (!std::exchange(isVisiting_, true)) GiveHint();
    const CustomNetManager* manager = CustomNetManager::Instance->Get();  // a game that a player hosts has another one
    const std::optional<std::string> end = manager ? manager->EndOfClient() : std::nullopt;
    over->SetShown(end && !OnLeave->HasListeners());
    if (over->IsShown()) reason->text = fmt::format("The connection has ended: {}.", *end);
}

void WorldScreen::OnDestroy() { EndVisit(); }

// Warnings outlive the scenes, but not what they warn of.
void WorldScreen::EndVisit() {
    if (std::exchange(isVisiting_, false)) WarningTextManager::HideWarning();
}

void WorldScreen::Ask(bool asks) {
    asking_ = asks ? Attention::TakeAll() : Attention();
    leaving->SetShown(asks);
}

std::string WorldScreen::LossOfOthers() {
    const size_t others = std::max<size_t>(NetPlayer::onlinePlayers->size(), 1) - 1;
    if (!NetworkServer::IsActive() || others == 0) return "";
    return others == 1 ? "You host this game: it ends for the other player, too."
                       : fmt::format("You host this game: it ends for all {} players.", others + 1);
}

// Others may come and go while he decides.
void WorldScreen::ShowConsequences() const {
    warning->text = LossOfOthers();
    const auto parts = (*NetPlayer::LocalNetPlayer)->Owner().GetAllInChildren<AccountPart>(/*includeInactive=*/true);
    const bool endsForGood = NetworkServer::IsActive() && !*CustomNetManager::Instance;  // a game that he hosts for friends
    loss->Owner().SetActive(endsForGood && std::ranges::any_of(parts, &AccountPart::HasThingsOfInstance));
}

// Whoever has earned something knows his way.
void WorldScreen::GiveHint() {
    constexpr float ToRead = 15;  // s
    if (!hint.empty() && (*NetPlayer::LocalNetPlayer)->experiencePoints == 0)
        news->Say(WithKeysInHand(hint), ui::Tone::Text, ToRead);
}

COMPONENT(WorldScreen) {
    field("input", &WorldScreen::input);
    field("hint", &WorldScreen::hint).Help("Tells newcomers what there is to do");
}

SCREEN(WorldScreen) {
    const ui::Box top = screen.Corner(ui::Corner::Top);
    top.Plate().Waiting("Connecting");
    self.waiting = top.Panel();

    const ui::Box keys = screen.Keys(ui::Corner::BottomRight);
    AddFigureKeys(keys);
    keys.KeyHint("E F", "Get in, use, take");
    keys.KeyHint("Tab", "What you carry");
    keys.KeyHint("U M", "Hold: weapons, emotes");
    keys.KeyHint("X T", "Build, chat");
    keys.KeyHint("Esc", "Leave");
    self.keys = keys.Panel();

    const ui::Box dialog = screen.Dialog("Leave the world?");
    dialog.Note("It goes on while you decide.");
    self.warning = dialog.Error();
    self.loss = dialog.Paragraph("What you have built ends with this game.");
    ui::AddPersonalControls(dialog);
    self.leave = dialog.FooterButton("Leave");
    self.leave->leadsOut = true;
    self.stay = dialog.MainButton("Play on");
    self.leaving = dialog.Panel();
    self.question = dialog;

    self.news = screen.ToastColumn(ui::Corner::TopLeft);
    self.news->Owner().GetInParents<ui::Canvas>(/*includeInactive=*/true)->order = ui::Canvas::ViewOrder;  // behind windows

    const ui::Box page = screen.Page("Not connected");
    self.reason = page.Paragraph({});
    self.quit = page.MainButton("Quit");
    self.over = page.Panel();

    for (const Ref<ui::Panel>& panel : {self.waiting, self.keys, self.over}) panel->Owner().SetActive(false);
}

}  // namespace game
