/*
 * Hands out daily jobs, measures them against the player's statistics, pays coins for finished
 * ones and counts the claims towards the days of the week. Begin draws jobs for a newly loaded
 * profile and then lets Restore put the kept ones over them. CountDeeds turns the statistics into
 * progress, and a press on a full row goes through ClaimJobReward, which pays, fills the current
 * day and draws the next job. Keep writes under key_, so it must run before that key changes to
 * another profile.
 */
#include "game/menu/rewards/JobsOverlay.h"

#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "game/accounts/JsonRecord.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/profile/PlayerInfoController.h"
#include "game/profile/UIDataSaver.h"

#include <fmt/core.h>

namespace game {

RECORD(JobsTest) {
    field("objective", &JobsTest::objective);
    field("counts", &JobsTest::counts);
    // At least 1, because a job with a goal of 0 would be ready to claim as soon as it is drawn.
    field("objectiveQuantity", &JobsTest::objectiveQuantity).Range(1, 9999);
    field("reward", &JobsTest::reward).Range(0, 9999).Unit("coins");
}

COMPONENT(JobTypeButtonComponent) {}
COMPONENT(WeeklyJobTypeButtonComponent) {}

COMPONENT(JobsOverlay) {
    field.Base<MenuOverlay>();
    field("jobsTestsList", &JobsOverlay::jobsTestsList).Help("The jobs that may turn up");
    field("dailyJobs", &JobsOverlay::dailyJobs).Range(0, 9).Help("How many there are at a time");
    field("weeklyGoals", &JobsOverlay::weeklyGoals).Range(1, 99).Help("Claimed jobs that complete each day, from Sunday on");
}

// What outlasts a game in the street.
struct KeptJob {
    // Restore finds the job in the catalogue by this text, so goal and reward come from the
    // catalogue as it is now. If the text there changes, the kept job is no longer found.
    std::string objective;
    // Progress itself is not kept, since CountDeeds works it out again from this number.
    std::optional<int> countsFrom;
};
static void ListMembers(KeptJob& job, auto&& member) {
    member("objective", job.objective);
    member("countsFrom", job.countsFrom);
}
struct KeptJobs {
    std::vector<KeptJob> jobs;
    int week = 0, claimed = 0;  // for the days of that week
};
static void ListMembers(KeptJobs& jobs, auto&& member) {
    member("jobs", jobs.jobs);
    member("week", jobs.week);
    member("claimed", jobs.claimed);
}

namespace {

// 1 January 1970 was a Thursday.
int64_t DaysSinceASunday(const Date& date) {
    // The offset makes the day change at local midnight, and floor keeps times before 1970 on the
    // right day. Adding 4 gives Thursday, day 0, the number 4. Sunday, 4 January 1970, is day 3
    // and gives 7, which is weekday 0 of week 1.
    return std::chrono::floor<std::chrono::days>(date.Since1970 + date.Offset).count() + 4;
}
// The number goes up as Sunday begins: 3 January 1970 gives 6 / 7 = 0, and the day after gives 7 /
// 7 = 1.
int WeekOf(const Date& date) { return static_cast<int>(DaysSinceASunday(date) / 7); }

// These are running totals, not the progress of a job. CountDeeds subtracts what the total was
// when the job began.
int CountOf(Deed deed, const PlayerStats& statistics) {
    switch (deed) {
        case Deed::DrugsSold:
            return statistics.TotalDrugsSold;
        case Deed::Kills:
            return statistics.Kills;
        case Deed::Headshots:
            return statistics.Headshots;
        case Deed::Experience:
            return statistics.Exp;
    }
    return 0;
}

constexpr const char* NamesOfDays[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};

void Say(const Component& row, std::string_view child, std::string text) {
    // The name must be one that AddJob or AddProgress gave to a label below the row.
    row.Owner().FindBelow(child)->Get<ui::Label>()->text = std::move(text);
}

void ShowProgress(const Component& row, int count, int goal) {
    // The bar stops at full, and a goal of 0 shows as full instead of dividing by zero. Three of
    // four fills 0.75 of it.
    row.Owner().FindBelow("progressBar")->Get<ui::Image>()->fill =
        goal > 0 ? std::min(static_cast<float>(count) / static_cast<float>(goal), 1.0f) : 1;
    Say(row, "progressText", fmt::format("{}/{}", count, goal));
}

void AddProgress(const ui::Box& to) {
    const ui::Box row = to.Row();
    ui::Box(row.Bar(ui::Tone::Good).Owner()).Named("progressBar");
    ui::Box(row.Number({}, ui::Tone::Note).Owner()).Named("progressText");
}

JobTypeButtonComponent& AddJob(const ui::Box& column) {
    const ui::Box card = column.Card().Tall();
    const ui::Box head = card.Row();
    ui::Box(ui::Box(head.Heading({}).Owner()).Named("objectiveText")).Wide();
    head.Icon("monetization_on", ui::Tone::Accent);
    ui::Box(head.Number({}).Owner()).Named("rewardText");
    card.Spacer();
    const ui::Box foot = card.Row();
    AddProgress(foot.Column().Wide());
    // OnCreate looks this button up by name to attach the claim, and SetJobInfo does so to unlock
    // it.
    ui::Box(foot.Button("Claim").Owner()).Named("work");
    return card.Object().Add<JobTypeButtonComponent>();
}

WeeklyJobTypeButtonComponent& AddDay(const ui::Box& column, int number, int goal) {
    const ui::Box row = column.Row().Tall();
    auto& day = row.Object().Add<WeeklyJobTypeButtonComponent>();
    // The number serves both as the weekday and as the index of its name, so it must lie between 0
    // and 6.
    day.weeklyJobDay = static_cast<Weekday>(number);
    day.jobsQuantity = goal;
    // The three icons are put on the row itself, where ShowDay looks for them to show the one that
    // fits the state of the day.
    ui::Box(row.Icon("lock", ui::Tone::Note).Owner()).Named("blockedImage");
    ui::Box(row.Icon("check_circle", ui::Tone::Good).Owner()).Named("completedImage");
    ui::Box(row.Icon("radio_button_unchecked", ui::Tone::Blue).Owner()).Named("openImage");
    ui::Box(row.Text(NamesOfDays[number]).Owner()).Wide();
    AddProgress(row);
    return day;
}

}  // namespace

SCREEN(JobsOverlay) {
    const ui::Box page = screen.Page("Jobs", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    page.Note(
        "You do them in the street. Claim your coins when a bar is full. Claimed jobs fill the days of this week, from Sunday on.");
    const ui::Box columns = page.Columns().Tall();
    const ui::Box today = columns.Column().Wide();
    for (int i = 0; i < self.dailyJobs; ++i) self.jobTypeButtonComponentsList.emplace_back(AddJob(today));
    const ui::Box week = columns.Card("This week").Wide();
    // Five goals make rows from Sunday to Thursday, and goals after the seventh are left out.
    for (size_t i = 0; i < std::min(self.weeklyGoals.size(), std::size(NamesOfDays)); ++i)
        self.weeklyJobTypeButtonComponentsList.emplace_back(AddDay(week, static_cast<int>(i), self.weeklyGoals[i]));
}

// In C++ the remainder of a negative number is negative, so 7 is added and the remainder taken
// again: -1 becomes 6, a Saturday.
Weekday WeekdayOf(const Date& date) { return static_cast<Weekday>((DaysSinceASunday(date) % 7 + 7) % 7); }

// The holder of the statistics was made before, and so has the record by then. A player has his jobs also if he never looks.
void JobsOverlay::OnCreate() {
    // The button can be pressed only while the row is full, and then IncreaseObjectiveCount claims
    // instead of counting.
    for (const Ref<JobTypeButtonComponent>& row : jobTypeButtonComponentsList)
        row->Owner().FindBelow("work")->Get<ui::Button>()->Clicked.Add(this, [this, row] { IncreaseObjectiveCount(*row); });
    UIDataSaver::OnPlayerStatsLoaded->Add(this, [this] {
        // Comes before the count, so that the deeds of a newly loaded profile aren't added to the
        // jobs of the one before.
        Begin();
        CountDeeds();
    });
    UIDataSaver::OnSaved->Add(this, [this] { Keep(); });
}

// Once for each profile that is loaded while the menu is open.
void JobsOverlay::Begin() {
    std::string key = UIDataSaver::KeyInProfile("Jobs");
    // Statistics that load again for the same profile must not replace the jobs in progress.
    if (key == key_) return;
    // The rows still hold the jobs of the previous profile here, and key_ still names its record.
    Keep();
    key_ = std::move(key);
    // Every row draws a job first. Restore then replaces those it can, so a row without a usable
    // record still has something to do.
    for (const Ref<JobTypeButtonComponent>& row : jobTypeButtonComponentsList) AssignNewJob(*row);
    for (const Ref<WeeklyJobTypeButtonComponent>& day : weeklyJobTypeButtonComponentsList) {
        day->isAvaliable = CheckIfWeeklyJobIsAvaliable(*day);
        day->isCompleted = false;
        day->dailyJobsCount = 0;
        ShowDay(*day);
    }
    // Needs the days marked as available above, and must come before Restore, which adds the kept
    // claims to this day.
    currentWeeklyDayButton = ReturnCurrentWeeklyDay();
    Restore();
}

void JobsOverlay::Keep() {
    if (key_.empty()) return;  // those of last time stay
    KeptJobs kept{.week = WeekOf(GetStage().Time.DateNow())};
    for (const auto& row : jobTypeButtonComponentsList) kept.jobs.push_back({row->job.objective, row->countsFrom});
    // Only the sum is kept. Restore deals it out over the days again.
    for (const auto& day : weeklyJobTypeButtonComponentsList) kept.claimed += day->dailyJobsCount;
    // The exchange stores the new text and gives back the old one, so a save that changed nothing
    // here writes no preference.
    if (const std::string text = WriteRecord(kept); text != std::exchange(kept_, text)) Preferences::SetText(key_, text);
}

void JobsOverlay::Restore() {
    std::string why;
    // A record that can't be read turns into an empty one, and the jobs just drawn stay.
    const auto kept = ReadRecord<KeptJobs>(Preferences::GetText(key_), why).value_or(KeptJobs());
    for (size_t i = 0; i < std::min(kept.jobs.size(), jobTypeButtonComponentsList.size()); ++i) {
        const auto job = std::ranges::find(jobsTestsList, kept.jobs[i].objective, &JobsTest::objective);
        if (job == jobsTestsList.end()) continue;
        JobTypeButtonComponent& row = *jobTypeButtonComponentsList[i];
        row.job = *job;
        // The row's count is still 0 from the draw, and the next CountDeeds raises it from this
        // starting point.
        row.countsFrom = kept.jobs[i].countsFrom;
        SetJobInfo(row);
    }
    // Jobs carry over into a new week, but claims don't, which is why this test comes after the
    // jobs.
    if (kept.week != WeekOf(GetStage().Time.DateNow())) return;
    // Each round reads the current day anew, since a full day passes it on. With goals of 2 and 3,
    // three claims fill Sunday and leave Monday at 1/3, if it is Monday or later.
    for (int i = 0; i < kept.claimed && currentWeeklyDayButton; ++i) IncreaseWeeklyJobCount(*currentWeeklyDayButton);
}

void JobsOverlay::CountDeeds() {
    const PlayerInfoController* player = PlayerInfoController::Instance->Get();
    if (!player || !player->HasRecord()) return;
    for (const Ref<JobTypeButtonComponent>& row : jobTypeButtonComponentsList) {
        const int now = CountOf(row->job.counts, *player);
        row->countsFrom = std::min(row->countsFrom.value_or(now), now);  // whoever kept them may have had other statistics
        // From 40 to 43 with a goal of 5 gives 3, and at 47 the 7 is cut to 5. As the result can't
        // pass the goal, the loop below only counts and doesn't claim.
        const int done = std::clamp(now - *row->countsFrom, 0, row->job.objectiveQuantity);
        while (row->objectiveCount < done) IncreaseObjectiveCount(*row);
    }
}

bool JobsOverlay::CheckIfWeeklyJobIsAvaliable(const WeeklyJobTypeButtonComponent& day) const {
    // Relies on the enum running from Sunday to Saturday. On a Tuesday the first three days are
    // open, so a day that was missed can still be filled.
    return WeekdayOf(GetStage().Time.DateNow()) >= day.weeklyJobDay;
}

WeeklyJobTypeButtonComponent* JobsOverlay::ReturnCurrentWeeklyDay() const {
    // Takes the first match in the order of the week, so an unfinished Monday is filled before
    // Tuesday.
    const auto day = std::ranges::find_if(weeklyJobTypeButtonComponentsList,
                                          [](const auto& one) { return one->isAvaliable && !one->isCompleted; });
    return day == weeklyJobTypeButtonComponentsList.end() ? nullptr : day->Get();
}

void JobsOverlay::SetJobInfo(const JobTypeButtonComponent& row) {
    Say(row, "objectiveText", row.job.objective);
    Say(row, "rewardText", std::to_string(row.job.reward));
    ShowProgress(row, row.objectiveCount, row.job.objectiveQuantity);
    ui::Button& work = *row.Owner().FindBelow("work")->Get<ui::Button>();
    work.isMain = work.interactable = row.objectiveCount >= row.job.objectiveQuantity;
}

void JobsOverlay::ShowDay(const WeeklyJobTypeButtonComponent& day) {
    ShowProgress(day, day.dailyJobsCount, day.jobsQuantity);
    const auto show = [&](std::string_view image, bool isShown) { day.Owner().FindChild(image)->SetActive(isShown); };
    show("blockedImage", !day.isAvaliable);
    show("completedImage", day.isCompleted);
    show("openImage", day.isAvaliable && !day.isCompleted);
}

void JobsOverlay::IncreaseObjectiveCount(JobTypeButtonComponent& row) {
    // With a goal of 5 the fifth call reaches 5/5 and unlocks the button, and the sixth claims the
    // job.
    if (row.objectiveCount >= row.job.objectiveQuantity) return ClaimJobReward(row);
    ++row.objectiveCount;
    SetJobInfo(row);
}

void JobsOverlay::ClaimJobReward(JobTypeButtonComponent& row) {
    if (row.objectiveCount < row.job.objectiveQuantity) return;
    if (PlayerCurrencyController* purse = PlayerCurrencyController::Instance->Get())
        purse->IncreasePlayerCoinCount(row.job.reward);
    // With all the open days full there is no current day: the claim still pays but fills none.
    if (currentWeeklyDayButton) IncreaseWeeklyJobCount(*currentWeeklyDayButton);
    // Overwrites row.job, so the reward has to be paid out before this.
    AssignNewJob(row);
    // The new job has no starting point yet. Setting it now keeps earlier deeds from counting and
    // lets those that follow count from here.
    CountDeeds();
}

void JobsOverlay::AssignNewJob(JobTypeButtonComponent& row) {
    const auto isTaken = [&](const JobsTest& job) {
        // The row's own job is among those taken, so a job just claimed doesn't come straight back
        // while others are free.
        return std::ranges::any_of(jobTypeButtonComponentsList,
                                   [&](const auto& each) { return each->job.objective == job.objective; });
    };
    std::vector<JobsTest> free = jobsTestsList;
    std::erase_if(free, isTaken);
    // With three rows and a catalogue of three all are taken, so the whole catalogue is open again
    // and a job may turn up twice.
    if (free.empty()) free = jobsTestsList;
    if (free.empty()) return;
    row.objectiveCount = 0;
    row.countsFrom.reset();
    row.job = free[static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(free.size())))];
    SetJobInfo(row);
}

void JobsOverlay::IncreaseWeeklyJobCount(WeeklyJobTypeButtonComponent& day) {
    ++day.dailyJobsCount;
    // With a goal of 3 the third claim completes the day, and the search below then moves on to
    // the next open one.
    day.isCompleted |= day.dailyJobsCount >= day.jobsQuantity;
    ShowDay(day);
    if (day.isCompleted) currentWeeklyDayButton = ReturnCurrentWeeklyDay();
}

void MainMenuManager::ToggleJobsOverlay() { ShowOverlay<JobsOverlay>(); }

}  // namespace game
