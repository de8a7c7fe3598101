#include "game/profile/PassportTimer.h"

#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/accounts/Labels.h"
#include "game/profile/Holders.h"
#include "game/profile/UIDataSaver.h"

namespace game {

COMPONENT(PassportTimer) {
    field("playerCurrencyController", &PassportTimer::playerCurrencyController);
    field("timerText", &PassportTimer::timerText);
    field("timerHourDuration", &PassportTimer::timerHourDuration).Range(1, 9999).Unit("h").Help("For one passport");
    field("timerFormat", &PassportTimer::timerFormat).Help("d, hh, mm and ss, and words in single quotes");
    field("timeRate", &PassportTimer::timeRate).Range(0, 1'000'000).Help("Speeds the countdown up");
}

namespace {

// "00h 05m 10s" becomes "5m 10s".
std::string WithoutLeadingZeros(std::string time) { return time.erase(0, time.find_first_not_of(" dhms0:")); }

}  // namespace

void PassportTimer::OnCreate() {
    UIDataSaver::OnPlayerCurrencyLoaded->Add(this, [this] { DataSaver_OnPlayerDataLoaded(); });
    Application::Current().OnPause.Add(this, [this](bool isPaused) { OnPause(isPaused); });
}

bool PassportTimer::IsFull() const {
    return playerCurrencyController->PlayerPassportCount >= playerCurrencyController->playerMaxPassport;
}

void PassportTimer::StartTimeCounter() {
    if (isTimerRunning || IsFull()) return;
    PassportCountTimer = Period();
    isTimerRunning = true;
}

void PassportTimer::DataSaver_OnPlayerDataLoaded() {
    if (IsFull()) return;
    const std::optional<PlayerCurrencyInfoData>& record = *UIDataSaver::currentPlayerCurrencyInfoData;
    if (!record || record->lastRecordedTimer <= TimeSpan()) return StartTimeCounter();
    PassportCountTimer = record->lastRecordedTimer;
    CountSince(record->passportSaveTime);
    isTimerRunning = true;
}

// Gives the passports of the whole periods after the one that ran. That one's own comes with the next frame, and what is left
// of the time is dropped. A clock that was set back takes nothing away.
void PassportTimer::CountSince(const Date& then) {
    PassportCountTimer -= std::max(GetStage().Time.DateNow() - then, TimeSpan());
    playerCurrencyController->IncreasePassportCount(Counted(-PassportCountTimer / Period()));
}

void PassportTimer::OnPause(bool isPaused) {
    if (!isPaused || !isTimerRunning) return;
    dateTimeOfPause = countedUntil_ = GetStage().Time.DateNow();
}

void PassportTimer::OnFrame() {
    if (timerText) timerText->Owner().SetActive(isTimerRunning);
    if (!isTimerRunning) return countedUntil_.reset();
    if (PassportCountTimer > TimeSpan()) {
        CountFrame();
        return ShowText(timerText, "New in: " + WithoutLeadingZeros(FormatTimeSpan(PassportCountTimer, timerFormat)));
    }
    playerCurrencyController->IncreasePassportCount(1);
    isTimerRunning = false;
    StartTimeCounter();
}

// A machine that sleeps behind a minimised window has no frames, but its date goes on.
void PassportTimer::CountFrame() {
    const Clock& clock = GetStage().Time;
    if (countedUntil_) CountSince(*countedUntil_);
    else PassportCountTimer -= std::chrono::milliseconds(static_cast<int64_t>(clock.Now().Delta * 1000 * timeRate));
    countedUntil_ = Application::Current().IsPaused() ? std::optional(clock.DateNow()) : std::nullopt;
}

}  // namespace game
