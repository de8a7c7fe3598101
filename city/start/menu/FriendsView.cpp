/*
 * Lets the player choose between playing here, inviting friends and joining one, and holds the
 * load of the scene back until that is settled. ShowFor sets the game, the buttons start one
 * routine at a time in work_, and OnFrame derives what is visible from the state. Enter is the way
 * on: it loads at once, after a running invitation, or through Find once the friend's machine has
 * answered. What he wants to join is kept per peer, outside the view.
 */
#include "city/start/menu/FriendsView.h"

#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"
#include "engine/storage/Preferences.h"

namespace city {

COMPONENT(FriendsView) {}

namespace {

constexpr const char* LineKey = "friendsLine";

PerPeer<std::string> joined;  // the game in which he wants to join a friend
PerPeer<bool> hasJoined;      // a friend was there. So he joins in all games, until nobody answers or he chooses otherwise

// A game that has a line for friends is open to them, as in IsInviting.
bool InvitesToAnyGame() {
    return std::ranges::any_of(SharedGame::All(),
                               [](const SharedGame& game) { return !Friends::LineOf(game.Command).empty(); });
}

}  // namespace

FriendsView& FriendsView::AddTo(const ui::Box& parent) {
    const ui::Box card = parent.Card();
    auto& view = card.Object().Add<FriendsView>();
    const ui::Box choices = card.Row();
    view.here_ = choices.Button("Play here", "home");
    view.invite_ = choices.Button("Invite friends", "group");
    view.join_ = choices.Button("Join a friend", "login");
    const ui::Box invitation = card.Column(), address = card.Column();
    invitation.Note("Press Load, and tell them this line. They choose \"Join a friend\" in their start menu and type it.");
    view.line_ = invitation.Copyable({});
    view.invitation_ = invitation;
    view.friendsLine_ = address.FormRow("Friend's line").Field("192.168.1.20 ABCD-EFGH-JKMN-PQRS");
    address.Note("Your friend sees it after choosing \"Invite friends\".");
    view.address_ = address;
    view.news_ = card.Note({});
    view.waiting_ = card.Waiting();
    view.trouble_ = card.Error();
    view.here_->Clicked.Add(&view, [&view] { view.work_ = view.StartRoutine(view.StopInviting(/*toJoin=*/false)); });
    view.invite_->Clicked.Add(&view, [&view] { view.ChooseInvite(); });
    view.join_->Clicked.Add(&view, [&view] { view.work_ = view.StartRoutine(view.StopInviting(/*toJoin=*/true)); });
    view.friendsLine_->Submitted.Add(&view, [&view](const std::string&) { view.OnLineEntered.Raise(); });
    return view;
}

void FriendsView::ShowFor(const std::string& scene) {
    if (work_.Running() && !IsInviting()) Friends::StopInviting(*game_);  // the player has gone on before it had begun
    // This must happen before game_ changes: after its wait, the routine would go on with the new
    // game, or with none.
    work_.Stop();
    game_ = SharedGame::Find(scene);
    for (const Ref<ui::Label>& label : {waiting_, trouble_, news_}) label->text.clear();
    friendsLine_->SetText(Preferences::GetText(LineKey));
    isWarned_ = false;
    Owner().SetActive(game_ != nullptr);
    constexpr float ToGoOn = 0.4f;  // s, through the list
    // He invites to some game already, so this one is opened without another press. If he moves on
    // within 0.4 s, the next call stops the routine before it asks for anything.
    if (game_ && !IsInviting() && InvitesToAnyGame()) work_ = StartRoutine(Invite(ToGoOn));
    if (game_) OnFrame();
}

void FriendsView::Tell(const std::string& news) { news_->text = news; }

void FriendsView::OnFrame() {
    // The button counts as chosen as soon as the invitation is being opened, but the line appears
    // only when there is one.
    const bool isInviting = IsInviting(), invites = isInviting || (opens_ && work_.Running());
    invite_->isChosen = invites;
    join_->isChosen = Joins() && !invites;
    here_->isChosen = !Joins() && !invites;
    invitation_->SetActive(isInviting);
    address_->SetActive(join_->isChosen);
    line_->text = isInviting ? Friends::LineOf(game_->Command) : "";
    news_->Owner().SetActive(!news_->text.empty());
    // A second press would put another routine in the place of the one that still runs.
    for (const Ref<ui::Button>& button : {here_, invite_, join_}) button->interactable = !work_.Running();
}

bool FriendsView::Joins() const { return game_ && (*hasJoined || *joined == game_->Scene); }

// This notes the wish and nothing more: the friend is looked for when the player goes on to load.
// A new choice holds for this game alone, until a friend has answered.
void FriendsView::Join(bool joins) {
    trouble_->text.clear();
    *joined = joins && game_ ? game_->Scene : std::string_view();
    *hasJoined = false;
    if (!joins) return;
    OnFrame();  // shows the field
    friendsLine_->Focus();
}

void FriendsView::ChooseInvite() {
    Join(false);
    if (!IsInviting()) work_ = StartRoutine(Invite());
}

// It ends the game of friends who are still in it.
Routine FriendsView::StopInviting(bool toJoin) {
    opens_ = false;
    bool hasGuests = false;
    // With guests, the first press warns and ends here. The second skips the question, so
    // hasGuests stays false, the warning is taken back and the invitations end.
    if (!isWarned_) co_await Friends::FindGuests(hasGuests);
    isWarned_ = hasGuests;
    if (hasGuests) {
        trouble_->text = "Friends are in your game: it ends for them, too. Press again if you want that.";
        co_return;
    }
    // Invitations are opened game by game as he goes through the list, so each one has to be
    // ended.
    for (const SharedGame& game : SharedGame::All()) Friends::StopInviting(game);
    Join(toJoin);
}

Routine FriendsView::Invite(float after) {
    opens_ = true;
    if (after > 0) co_await Seconds(after);
    waiting_->text = "Opening this machine's game to your friends";
    Friends::Answer answer;
    co_await Friends::Invite(*game_, answer);
    waiting_->text.clear();
    trouble_->text = answer.Trouble;
    // The waiting load is taken out in any case. After trouble it is dropped, so that the player
    // can read what went wrong and a later invitation does not set it off.
    const std::function<void()> load = std::exchange(load_, {});
    if (load && answer.Trouble.empty()) Load(load);
}

// Hosts and those who play alone come through here. A guest does not: Find calls the load itself
// and tells nothing about what is played.
void FriendsView::Load(const std::function<void()>& load) {
    Friends::TellWhatIsPlayed(game_ ? std::string(game_->Scene) : "");
    load();
}

void FriendsView::Enter(const std::function<void()>& load) {
    // Invite picks this up when it ends without trouble.
    if (work_.Running()) load_ = load;
    else if (Joins()) work_ = StartRoutine(Find(load));
    else Load(load);
}

// The load comes by value, since the routine goes on after the call that handed it over has
// returned.
Routine FriendsView::Find(std::function<void()> load) {
    load_ = {};
    opens_ = false;
    // Copied before the wait, so that the line saved below is the one that worked, whatever he
    // types meanwhile.
    const std::string line = friendsLine_->Text();
    trouble_->text.clear();
    news_->text.clear();
    waiting_->text = "Looking for your friend's game";
    Friends::Answer answer;
    co_await Friends::Join(*game_, line, answer);
    waiting_->text.clear();
    trouble_->text = answer.Trouble;
    *joined = game_->Scene;
    *hasJoined = answer.Trouble.empty();
    // After trouble the join stays chosen for this game, so he can correct the line and try again.
    if (!*hasJoined) co_return;
    Preferences::SetText(LineKey, line);
    const std::string& played = answer.PlayedScene;
    const bool isOpen = answer.Game.Scene == game_->Scene;
    // He chooses A while the friend plays B: the first time toldScene_ is empty, so he is led to
    // B. If he returns to A and loads again, B equals the remembered scene and A is loaded.
    const bool insists = std::exchange(toldScene_, played) == played;  // he was led there, and has come back
    if (isOpen && (played.empty() || played == game_->Scene || insists)) co_return load();
    // If the friend's machine answers for another game than the chosen one, that game is where he
    // is led, whatever is played there.
    const std::string scene = isOpen ? played : std::string(answer.Game.Scene);
    const std::string news = isOpen           ? "Your friend plays this game."
                             : played.empty() ? "Your friend hasn't opened the game that you chose, but this one."
                                              : "Your friend hasn't opened the game that you chose, and plays this one.";
    // Since hasJoined stays true, loading in the other game runs Find again, which joins anew.
    Friends::Leave();
    // The list's choice shows this view anew, and ends this routine.
    OnOtherGame(scene, news + " Press Load to join.");
}

}  // namespace city
