#pragma once

#include "engine/base/Date.h"
#include "engine/ui/Controls.h"
#include "game/menu/MainMenuManager.h"

namespace game {

// What a job counts, of the player's statistics.
enum class Deed { DrugsSold, Kills, Headshots, Experience };

struct JobsTest {
    std::string objective;
    Deed counts = Deed::DrugsSold;
    int objectiveQuantity = 0, reward = 0;  // coins
};

// A daily job. Its labels and its bar lie below it under the names of the fields that they show.
struct JobTypeButtonComponent : Component {
    JobsTest job;
    int objectiveCount = 0;
    std::optional<int> countsFrom;  // what the statistics said when the job began. None until they are known
};

enum class Weekday : uint8_t { Sunday, Monday, Tuesday, Wednesday, Thursday, Friday, Saturday };
Weekday WeekdayOf(const Date& date);

// A day of the week, which fills up as daily jobs are claimed.
struct WeeklyJobTypeButtonComponent : Component {
    Weekday weeklyJobDay = Weekday::Sunday;
    int jobsQuantity = 0, dailyJobsCount = 0;
    bool isAvaliable = false, isCompleted = false;
};

// Daily jobs, drawn from a catalogue, and the days of the week that they count for. The player does them in the street, and is
// paid here. They are kept in the preferences, right after the coins that they have paid.
class JobsOverlay : public MenuOverlay {
public:
    std::vector<JobsTest> jobsTestsList;
    int dailyJobs = 0;             // rows
    std::vector<int> weeklyGoals;  // of each day, from Sunday on
    std::vector<Ref<JobTypeButtonComponent>> jobTypeButtonComponentsList;
    std::vector<Ref<WeeklyJobTypeButtonComponent>> weeklyJobTypeButtonComponentsList;
    Ref<WeeklyJobTypeButtonComponent> currentWeeklyDayButton;  // that claims count for

    void IncreaseObjectiveCount(JobTypeButtonComponent& row);  // claims the job once it is done
    void ClaimJobReward(JobTypeButtonComponent& row);
    void AssignNewJob(JobTypeButtonComponent& row);
    void IncreaseWeeklyJobCount(WeeklyJobTypeButtonComponent& day);
    bool CheckIfWeeklyJobIsAvaliable(const WeeklyJobTypeButtonComponent& day) const;
    WeeklyJobTypeButtonComponent* ReturnCurrentWeeklyDay() const;  // null when none is open

    void OnCreate() override;
    void OnStart() override { Begin(); }
    void OnDestroy() override { Keep(); }

private:
    void Begin();
    void Keep();
    void Restore();
    void CountDeeds();
    static void SetJobInfo(const JobTypeButtonComponent& row);
    static void ShowDay(const WeeklyJobTypeButtonComponent& day);

    std::string key_;  // of the preference that keeps them. Empty until the first are there
    std::string kept_;
};

}  // namespace game
