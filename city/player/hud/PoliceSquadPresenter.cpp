/*
 * Tells the player about the police, from the first warning to victory or defeat, for a
 * PoliceSquad on foot or a ChaserController with cars. OnStart looks for both on its owner, and
 * HasCome, AreComing, Left and Nearest ask the squad if there is one, else the chase. OnFrame
 * polls them, refreshes counter and arrow, and uses remembered flags to keep notes and dialogs
 * from repeating each frame. Win opens the dialog after a pause; PlayOn closes it, and the police
 * can be brought again.
 */
#include "city/core/HarmToPlayer.h"
#include "city/npc/ChaserController.h"
#include "city/player/Advice.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerActor.h"
#include "city/player/PoliceSquad.h"
#include "city/player/ScreenControls.h"
#include "city/player/band/FallenFriends.h"
#include "city/player/hud/SeeThroughPanel.h"
#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/render/ScreenArrow.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

namespace {

constexpr std::string_view FirstShot = "Your first shot brings the police.",
                           NextShot = "Your next shot brings the police again.";
constexpr Chance CanWin = Chance::Hurt | Chance::Drive;  // either will do

constexpr Advice BeforeChase[] = {
    {FirstShot, Chance::Chase},
    {"Shooting is off, so the police stay away. The city is yours.", Chance::None, Chance::Shoot},
    {"Nobody chases you here: the police stay away. The city is yours.", Chance::Shoot, Chance::Chase},
};
// Only the case without shooting has a sentence here, so before a fight the advice may be empty;
// TellWhatBringsThem then stays silent.
constexpr Advice BeforeFight[] = {
    {"Shooting is off, so the police stay away. The city is yours.", Chance::None, Chance::Shoot}};
constexpr std::string_view Unhurt = "Nobody can be hurt here. You win if you drive until they have lost you.",
                           Unbeaten = "Nobody can be hurt here, so nobody wins.";
constexpr Advice InChase[] = {
    {"Police cars are coming."},
    {"Get away, blow them up or shoot their crews: each counts. They hit nobody who is more than 10 m away.", Chance::Hurt},
    {Unhurt, Chance::Drive, Chance::Hurt},
    {Unbeaten, Chance::None, CanWin},
};
constexpr Advice InFight[] = {
    {"The police are after your band.", Chance::Friends},
    {"The police are after you.", Chance::None, Chance::Friends},
    {"Aim at the nearest officer: the others shoot there, too.", Chance::Hurt | Chance::Friends},
    {"Aim at the nearest officer.", Chance::Hurt, Chance::Friends},
    {Unhurt, Chance::Drive, Chance::Hurt},
    {Unbeaten, Chance::None, CanWin},
};

}  // namespace

COMPONENT(PoliceSquadPresenter) {}
SCREEN(PoliceSquadPresenter) {
    const ui::Box top = screen.Corner(ui::Corner::Top).Plate();
    top.Get<ui::Rect>().letsPointerThrough = true;  // up the street, where the police come from, one can be shot at
    LetSeeThrough(top.Object(), /*staysLegible=*/true);
    self.standing = top.Counter("local_police", {});
    const ui::Box row(*self.standing->Owner().Parent());
    self.where = row.Icon("arrow_upward");
    self.away = row.Number({});
    self.count = top.Panel();
    const bool isChase = self.Owner().Get<ChaserController>() != nullptr;
    const ui::Box dialog = screen.Dialog("You have won");
    self.howWon = dialog.Note({});
    self.menu = dialog.BackButton("Menu");
    self.stay = dialog.FooterButton("Play on");
    self.again = dialog.MainButton(isChase ? "Begin again" : "Fight again");
    self.victory = dialog.Panel();
}

void PoliceSquadPresenter::OnCreate() {
    menu->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    stay->Clicked.Add(this, [this] { PlayOn(); });
    again->Clicked.Add(this, [this] { player_->BeginAgain(); });
}

void PoliceSquadPresenter::OnStart() {
    squad_ = Owner().Get<PoliceSquad>();
    chase_ = Owner().Get<ChaserController>();
    player_ = GetStage().FindFirst<PlayerLifePresenter>();
    tracker_ = GetStage().FindFirst<PlayerActorTracker>();
    cars = GetStage().FindFirst<PlayerEnterCarStatePresenter>();
    screen = GetStage().FindFirst<UIManagerCity>();
    if (squad_) PoliceSquad::OnFoundAgain->Add(this, [this] { TellThatTheyHaveFoundPlayer(); });
}

// These three use chase_ without a check, so call them only when squad_ or chase_ is there, as
// OnFrame makes sure.
bool PoliceSquadPresenter::HasCome() const { return squad_ ? squad_->HasCome() : chase_->HasBegun(); }
bool PoliceSquadPresenter::AreComing() const { return squad_ ? squad_->Standing() > 0 : chase_->IsChasing(); }
int PoliceSquadPresenter::Left() const { return squad_ ? squad_->Standing() : chase_->CarsLeft(); }

void PoliceSquadPresenter::OnFrame() {
    if ((!squad_ && !chase_) || !player_) return;
    if (victory->IsShown() && Input::Current().WasPressed(Key::Escape)) PlayOn();
    const int left = Left();
    const std::string_view whom = squad_ ? "officer" : "police car";
    standing->text = fmt::format("{} {}{}", left, whom, left == 1 ? "" : "s");
    // Officers are counted whenever some are left, cars only once the chase has begun. Where the
    // player can neither hurt anybody nor drive he cannot win, and the counter stays hidden.
    count->SetShown(left > 0 && (squad_ || HasCome()) && HasAny(chances_, CanWin));
    PointAtNearest();
    Advise();
    if (cars && StandsAtPoliceCar()) cars->SayLocked("Locked: the police sit in it");
    // The exchange stands last, so hasLost_ is set only when the rest holds, and the explanation
    // is given once. hasWon_, isAdvised_ and isWarned_ work the same way.
    if (player_->HasEnded() && left > 0 && !std::exchange(hasLost_, true)) ExplainDeath();
    if (left > 0) hasWon_ = false;  // who plays on can bring them again
    if (HasCome() && left == 0 && !player_->HasEnded() && !std::exchange(hasWon_, true)) StartRoutine(Win());
}

// The arrow turns to the nearest one as seen in the picture: the last one may wait behind a house.
void PoliceSquadPresenter::PointAtNearest() {
    const SceneObject* player = tracker_ ? tracker_->Actor() : nullptr;
    const SceneObject* nearest = player ? Nearest(*player) : nullptr;
    where->Owner().SetActive(nearest);
    away->Owner().SetActive(nearest);
    if (!nearest) return;
    const Vec3 way = Flat(nearest->Position() - player->Position());
    away->text = fmt::format("{:.0f} m", Length(way));
    // Without a main camera the arrow keeps its last turn, and only the distance is new.
    if (const SceneCamera* camera = SceneCamera::Main(GetStage()))
        where->Owner().SetLocalRotation(AngleAxis(-DegreesOfArrow(way, *camera), Forward));
}

const SceneObject* PoliceSquadPresenter::Nearest(const SceneObject& player) const {
    return squad_ ? squad_->Nearest(player.Position()) : chase_->Nearest(player.Position());
}

bool PoliceSquadPresenter::IsPoliceCarWithin(float metres) const {
    const SceneObject* player = tracker_ ? tracker_->Actor() : nullptr;
    const SceneObject* car = player && chase_ ? chase_->Nearest(player->Position()) : nullptr;
    return car && Distance(car->Position(), player->Position()) < metres;
}

// In the state CloseToCar there is a car he can enter, and a note about a locked one would
// contradict the button. With a squad and no chase this is false.
bool PoliceSquadPresenter::StandsAtPoliceCar() const {
    constexpr float FromItsMiddle = 3;
    return cars->PlayerStateModel().PlayerInteractCarState() == PlayerInteractCarState::OutOfCar &&
           IsPoliceCarWithin(FromItsMiddle);
}

// 1 gives "an officer" or "a police car", 3 gives "3 officers" or "3 police cars". CountShakenOff
// takes a note back by this text, so the same count must give the same words.
std::string PoliceSquadPresenter::GotAwayFrom(int count) const {
    const char* const one = squad_ ? "an officer" : "a police car";
    const std::string whom = count == 1 ? one : fmt::format("{} {}", count, squad_ ? "officers" : "police cars");
    return fmt::format("You have got away from {}.", whom);
}

// Officers come back one after the other, and one note tells of all. None does while others still fight the player.
void PoliceSquadPresenter::TellThatTheyHaveFoundPlayer() {
    constexpr double BetweenSquads = 15;  // seconds
    constexpr float InFight = 30;         // metres: whoever has found him sets out farther off
    const SceneObject* player = tracker_ ? tracker_->Actor() : nullptr;
    const SceneObject* nearest = player ? Nearest(*player) : nullptr;
    if (nearest && Distance(nearest->Position(), player->Position()) < InFight) return;
    // The time is stored even when the note is held back, so the pause runs from the last report
    // that got this far. After a long quiet, reports at 100, 110 and 120 seconds give one note, at
    // 100; the next at 136 gives another.
    const double now = GetStage().Time.Now().Elapsed, before = std::exchange(foundAt_, now);
    if (screen && now - before > BetweenSquads)
        screen->Tell("The police have found you again. Look where the arrow points.", "local_police");
}

// Mostly several give up at about the same time: one note counts them.
void PoliceSquadPresenter::CountShakenOff() {
    // shakenOff_ follows the total even when nothing is told. From 2 to 5, more is 3; if the total
    // falls, the difference is dropped, and counting goes on from the lower number.
    const int all = squad_ ? squad_->ShakenOff() : chase_->ShakenOff(), more = all - std::exchange(shakenOff_, all);
    // When nobody is left, the victory dialog tells of the escape instead.
    if (more <= 0 || Left() == 0 || !screen) return;
    // If the note for 2 is still there and 1 more gives up, one for 3 replaces it. If it has gone,
    // the new note starts again at 1.
    const bool isToldOfOthers = screen->TakeBack(GotAwayFrom(toldShakenOff_));
    toldShakenOff_ = isToldOfOthers ? toldShakenOff_ + more : more;
    screen->Tell(GotAwayFrom(toldShakenOff_), "local_police");
}

void PoliceSquadPresenter::Advise() {
    if (!screen || !tracker_ || !tracker_->Actor()) return;
    const bool areComing = AreComing();
    // An attack begins. The chances are taken now and kept until the next one, since the counter,
    // the advice below and ExplainDeath read them. The notes about a shot that brings the police
    // are out of date.
    if (areComing && !wereComing_) {
        chances_ = ChancesOfPlayer(GetStage());
        for (const std::string_view shot : {FirstShot, NextShot}) screen->TakeBack(shot);
    }
    wereComing_ = areComing;
    // InFight and InChase are arrays of different length, and the explicit span gives both
    // branches one type.
    if (HasCome() && !std::exchange(isAdvised_, true))
        screen->Tell(TextOf(squad_ ? std::span<const Advice>(InFight) : InChase, chances_), "local_police");
    if (!HasCome() && !areComing && !std::exchange(isWarned_, true)) TellWhatBringsThem();
    CountShakenOff();
}

void PoliceSquadPresenter::TellWhatBringsThem() {
    const Chance chances = ChancesOfPlayer(GetStage());
    std::string text = TextOf(squad_ ? std::span<const Advice>(BeforeFight) : BeforeChase, chances);
    if (!text.empty() && HasAny(chances, Chance::Walk)) screen->Tell(std::move(text), "local_police");
}

// Has to run before the End routine of PlayerLifePresenter takes the actor away, since the
// distance to the police cars is measured from him.
void PoliceSquadPresenter::ExplainDeath() {
    // In metres, and wider than the 10 m in the text: a car 12 m away still counts. If none is
    // within range, the dialog keeps the note it had.
    constexpr float WithinRange = 15;
    if (CauseOfPlayersDeath() != DamageCause::Shot) return;
    if (squad_) {
        player_->reason->text =
            HasAny(chances_, Chance::Friends)
                ? "The police have shot you. Next time, aim at the nearest officer: your band shoots there, too."
                : "The police have shot you. Next time, aim at the nearest officer, and keep moving.";
    } else if (IsPoliceCarWithin(WithinRange)) {
        player_->reason->text =
            "You were shot from police cars. They hit nobody who is more than 10 m away: drive off, or shoot at them first.";
    }
}

Routine PoliceSquadPresenter::Win() {
    constexpr float UntilTheLastHasFallen = 2;  // seconds
    co_await Seconds(UntilTheLastHasFallen);
    // He may have died during the pause, and then the dialog of his death is the one to open.
    if (player_->HasEnded()) co_return;
    if (squad_)
        howWon->text = squad_->IsLastShakenOff() ? "You have got away from the police." : "No officer is left standing.";
    else if (chase_->IsLastShakenOff()) howWon->text = "You have got away from the last police car.";
    else howWon->text = "You have stopped the last police car.";
    Show(true);
}

// "Omar, Quinn and June"
static std::string InWords(std::span<const std::string> names) {
    std::string words;
    for (const std::string& name : names) {
        // Compares addresses and not names, so two friends of the same name are still joined
        // rightly. A single name is both first and last, and gets nothing in front.
        if (&name != &names.front()) words += &name == &names.back() ? " and " : ", ";
        words += name;
    }
    return words;
}

void PoliceSquadPresenter::PlayOn() {
    Show(false);
    if (!screen) return;
    player_->RepeatWarning();
    auto* fallen = GetStage().FindFirst<FallenFriends>();
    if (const std::vector<std::string> names = fallen ? fallen->CallBack() : std::vector<std::string>(); !names.empty())
        screen->Tell(fmt::format("{} {} back.", InWords(names), names.size() == 1 ? "comes" : "come"), "group");
    // Advise takes this note back as soon as they are coming again.
    if (HasAny(ChancesOfPlayer(GetStage()), squad_ ? Chance::Shoot : Chance::Chase))
        screen->Tell(std::string(NextShot), "local_police");
}

// Meanwhile the city stands still, since whoever has won may sit in a burning car. Escape is answered here.
void PoliceSquadPresenter::Show(bool isShown) {
    // The swap parks the running scale and brings it back at the next change. It needs the state
    // from before SetShown below. Without the condition, a second Show(true) would swap again and
    // let the city run behind the dialog.
    if (isShown != victory->IsShown()) std::swap(GetStage().Time.Scale, otherTimeScale_);
    if (auto* asksToLeave = GetStage().FindFirst<ResetManager>()) asksToLeave->SetEnabled(!isShown);
    victory->SetShown(isShown);
}

}  // namespace city
