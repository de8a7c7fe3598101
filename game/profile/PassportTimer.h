#pragma once

#include "engine/base/Date.h"
#include "game/profile/PlayerCurrencyController.h"

namespace game {

// Gives a passport back each period while the player holds fewer than the most, also for the time in which the game did not
// run. Spending a passport does not start it: the next load does.
class PassportTimer : public Component {
public:
    Ref<PlayerCurrencyController> playerCurrencyController;
    Ref<ui::Label> timerText;  // its object is active while the timer runs
    int timerHourDuration = 3;
    std::string timerFormat = "hh'h 'mm'm 'ss's'";  // see FormatTimeSpan
    float timeRate = 1;

    TimeSpan PassportCountTimer{};  // until the next passport
    bool isTimerRunning = false;
    std::optional<Date> dateTimeOfPause;

    TimeSpan Period() const { return std::chrono::hours(timerHourDuration); }
    void StartTimeCounter();
    void DataSaver_OnPlayerDataLoaded();

    void OnCreate() override;
    void OnFrame() override;

private:
    bool IsFull() const;
    void OnPause(bool isPaused);
    void CountSince(const Date& then);
    void CountFrame();

    std::optional<Date> countedUntil_;  // during a pause, in which the date counts instead of the frames
};

}  // namespace game
