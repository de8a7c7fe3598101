#include "game/menu/rewards/JobsOverlay.h"

#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

#include <fmt/core.h>

namespace game {

RECORD(JobsTest) {
    field("objective", &JobsTest::objective);
    field("objectiveQuantity", &JobsTest::objectiveQuantity).Range(1, 9999);
    field("reward", &JobsTest::reward).Range(0, 9999);
}

COMPONENT(JobTypeButtonComponent) {}
COMPONENT(WeeklyJobTypeButtonComponent) {}

COMPONENT(JobsOverlay) {
    field.Base<MenuOverlay>();
    field("jobsTestsList", &JobsOverlay::jobsTestsList).Help("The jobs that may turn up");
    field("dailyJobs", &JobsOverlay::dailyJobs).Range(0, 9).Help("How many there are at a time");
    field("weeklyGoals", &JobsOverlay::weeklyGoals).Range(1, 99).Help("Claimed jobs that complete each day, from Sunday on");
}

namespace {

constexpr const char* NamesOfDays[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};

void Say(const Component& row, std::string_view child, std::string text) {
    row.Owner().FindBelow(child)->Get<ui::Label>()->text = std::move(text);
}

void ShowProgress(const Component& row, int count, int goal) {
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
    head.Icon("star", ui::Tone::Accent);
    ui::Box(head.Number({}).Owner()).Named("rewardText");
    card.Spacer();
    const ui::Box foot = card.Row();
    AddProgress(foot.Column().Wide());
    ui::Box(foot.Button("Work on it").Owner()).Named("work");
    return card.Object().Add<JobTypeButtonComponent>();
}

WeeklyJobTypeButtonComponent& AddDay(const ui::Box& column, int number, int goal) {
    const ui::Box row = column.Row().Tall();
    auto& day = row.Object().Add<WeeklyJobTypeButtonComponent>();
    day.weeklyJobDay = static_cast<Weekday>(number);
    day.jobsQuantity = goal;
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
    page.Note("Claim a job when its bar is full. Each one also counts for a day of the week.");
    const ui::Box columns = page.Columns().Tall();
    const ui::Box today = columns.Column().Wide();
    for (int i = 0; i < self.dailyJobs; ++i) self.jobTypeButtonComponentsList.emplace_back(AddJob(today));
    const ui::Box week = columns.Card("This week").Wide();
    for (size_t i = 0; i < std::min(self.weeklyGoals.size(), std::size(NamesOfDays)); ++i)
        self.weeklyJobTypeButtonComponentsList.emplace_back(AddDay(week, static_cast<int>(i), self.weeklyGoals[i]));
}

// 1 January 1970 was a Thursday.
Weekday WeekdayOf(const Date& date) {
    const auto days = std::chrono::floor<std::chrono::days>(date.Since1970 + date.Offset).count();
    return static_cast<Weekday>(((days + 4) % 7 + 7) % 7);
}

void JobsOverlay::OnStart() {
    for (const Ref<JobTypeButtonComponent>& row : jobTypeButtonComponentsList) {
        row->Owner().FindBelow("work")->Get<ui::Button>()->Clicked.Add(this, [this, row] { IncreaseObjectiveCount(*row); });
        if (row->job.objective.empty()) AssignNewJob(*row);
    }
    for (const Ref<WeeklyJobTypeButtonComponent>& day : weeklyJobTypeButtonComponentsList) {
        day->isAvaliable = CheckIfWeeklyJobIsAvaliable(*day);
        ShowDay(*day);
    }
    currentWeeklyDayButton = ReturnCurrentWeeklyDay();
}

bool JobsOverlay::CheckIfWeeklyJobIsAvaliable(const WeeklyJobTypeButtonComponent& day) const {
    return WeekdayOf(GetStage().Time.DateNow()) >= day.weeklyJobDay;
}

WeeklyJobTypeButtonComponent* JobsOverlay::ReturnCurrentWeeklyDay() const {
    const auto day = std::ranges::find_if(weeklyJobTypeButtonComponentsList,
                                          [](const auto& one) { return one->isAvaliable && !one->isCompleted; });
    return day == weeklyJobTypeButtonComponentsList.end() ? nullptr : day->Get();
}

void JobsOverlay::SetJobInfo(const JobTypeButtonComponent& row) {
    Say(row, "objectiveText", row.job.objective);
    Say(row, "rewardText", std::to_string(row.job.reward));
    ShowProgress(row, row.objectiveCount, row.job.objectiveQuantity);
    ui::Button& work = *row.Owner().FindBelow("work")->Get<ui::Button>();
    work.isMain = row.objectiveCount >= row.job.objectiveQuantity;
    work.label->text = work.isMain ? "Claim" : "Work on it";
}

void JobsOverlay::ShowDay(const WeeklyJobTypeButtonComponent& day) {
    ShowProgress(day, day.dailyJobsCount, day.jobsQuantity);
    const auto show = [&](std::string_view image, bool isShown) { day.Owner().FindChild(image)->SetActive(isShown); };
    show("blockedImage", !day.isAvaliable);
    show("completedImage", day.isCompleted);
    show("openImage", day.isAvaliable && !day.isCompleted);
}

void JobsOverlay::IncreaseObjectiveCount(JobTypeButtonComponent& row) {
    if (row.objectiveCount >= row.job.objectiveQuantity) return ClaimJobReward(row);
    ++row.objectiveCount;
    SetJobInfo(row);
}

void JobsOverlay::ClaimJobReward(JobTypeButtonComponent& row) {
    if (row.objectiveCount < row.job.objectiveQuantity) return;
    if (currentWeeklyDayButton) IncreaseWeeklyJobCount(*currentWeeklyDayButton);
    AssignNewJob(row);
}

void JobsOverlay::AssignNewJob(JobTypeButtonComponent& row) {
    if (jobsTestsList.empty()) return;
    row.objectiveCount = 0;
    row.job = jobsTestsList[static_cast<size_t>(SharedRandom().NextInt(0, static_cast<int>(jobsTestsList.size())))];
    SetJobInfo(row);
}

void JobsOverlay::IncreaseWeeklyJobCount(WeeklyJobTypeButtonComponent& day) {
    ++day.dailyJobsCount;
    day.isCompleted |= day.dailyJobsCount >= day.jobsQuantity;
    ShowDay(day);
    if (day.isCompleted) currentWeeklyDayButton = ReturnCurrentWeeklyDay();
}

void MainMenuManager::ToggleJobsOverlay() { ShowOverlay<JobsOverlay>(); }

}  // namespace game
