/*
 * Turns script text into a queue of lines, each a list of steps, and tries the front line's steps
 * between frames. Step keeps calling Advance until a step needs a frame, the queue is empty or
 * something fails. Whatever goes wrong ends in hasFailed_, which nothing here clears, so no later
 * line is read or played. Errors count from the construction of the script on, whoever logs them.
 */
#include "engine/script/Script.h"

#include "engine/base/Log.h"
#include "engine/script/lines/Verbs.h"
#include "engine/ui/OnScreen.h"

namespace engine {

using namespace script;

struct Script::Line {
    std::string Place;  // "lobby.script:3: click "Connect""
    Steps Work;
    size_t Next = 0;
    double Waited = 0;  // seconds since the step before
    bool HasBegun = false;
};

namespace {

std::string_view Trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r");
    return first == std::string_view::npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

// What is typed may be a password.
std::string ForTheLog(std::string_view line) {
    return line.starts_with("type") ? std::string("type …") : std::string(line.substr(0, 200));
}

std::string DescribeScreen() {
    std::string texts;
    for (const std::string& text : ui::TextsOnScreen()) {
        if (!text.empty()) texts += fmt::format("{}\"{}\"", texts.empty() ? "" : ", ", text);
    }
    return texts.empty() ? "There is no text on the screen." : "On the screen: " + texts;
}

}  // namespace

Script::Script(std::string name, std::string_view lines)
    : name_(std::move(name)), place_(name_), errorsBefore_(Log::ErrorCount()) {
    Add(lines);
}

// Line is complete only in this file, and the unique_ptr in lines_ needs that to destroy one.
Script::~Script() = default;
Script::Script(Script&&) noexcept = default;

void Script::Add(std::string_view lines) {
    while (!lines.empty() && !hasFailed_) {
        // The last line may lack its newline: find then gives npos, and the minimum picks size -
        // 1, so that end is the whole size.
        const size_t end = std::min(lines.find('\n'), lines.size() - 1) + 1;
        const std::string_view whole = std::exchange(lines, lines.substr(end)).substr(0, end);
        const std::string_view text = Trimmed(whole.substr(0, whole.find('\n')));
        std::string place = fmt::format("{}:{}: {}", name_, ++linesRead_, ForTheLog(text));
        try {
            Steps steps = StepsOf(text);
            // StepsOf throws before `place` is moved from, so the handler below can still print
            // it.
            if (!steps.empty()) lines_.push_back(std::make_unique<Line>(Line{std::move(place), std::move(steps)}));
        } catch (const Mistake& mistake) {
            Log::Error("{}: {}", place, mistake.what());
            hasFailed_ = true;
        }
    }
}

Script::State Script::Step(float seconds) {
    // A line that has not begun is not charged for time that passed before it.
    if (!lines_.empty() && lines_.front()->HasBegun) lines_.front()->Waited += seconds;
    while (!hasFailed_) {
        // Checked again after each line, before Done, so an error logged during the last line
        // still counts.
        if (Log::ErrorCount() > errorsBefore_) Fail("an error was logged");
        else if (lines_.empty()) return State::Done;
        else if (Advance(*lines_.front())) lines_.pop_front();
        else if (!hasFailed_) return State::Running;
    }
    return State::Failed;
}

bool Script::Advance(Line& line) {
    if (!std::exchange(line.HasBegun, true)) place_ = line.Place;
    while (line.Next < line.Work.size()) {
        const Outcome outcome = line.Work[line.Next]({line.Waited, SavePicture});
        if (outcome.Is == Outcome::Failed) Fail(outcome.Why);
        // Only Blocked runs out of patience. A Busy step may last longer, so `wait 30` passes with
        // a Patience of 10.
        if (outcome.Is == Outcome::Blocked && line.Waited >= Patience)
            Fail(fmt::format("after {} s, {}", Patience, outcome.Why));
        if (outcome.Is != Outcome::Done && outcome.Is != Outcome::Acted) return false;
        ++line.Next;
        line.Waited = 0;
        // After the last step too: the line stays in front with Next at the end, and the following
        // Step call removes it.
        if (outcome.Is == Outcome::Acted) return false;
    }
    return true;
}

bool Script::Run(const std::function<void()>& frame) {
    while (Step() == State::Running) frame();
    return !hasFailed_;
}

void Script::Interrupt(std::string_view why) {
    if (hasFailed_ || lines_.empty()) return;
    // A key or a click that ends the game has done its work, although it is never let go of.
    const Line& line = *lines_.front();
    // At most one step is left and no time has passed since the one before. For `press Return`
    // that is Next 1 of 2: the key is down, and only the release is missing.
    if (line.Next > 0 && line.Next + 1 >= line.Work.size() && line.Waited == 0) lines_.pop_front();
    if (lines_.empty()) return;
    place_ = lines_.front()->Place;
    Fail(why);
}

void Script::Fail(std::string_view why) {
    hasFailed_ = true;
    // An empty std::function throws when called, hence the test first.
    const bool hasPicture = SavePicture && SavePicture(FailurePicture);
    Log::Error("{}: {}\n{}{}", place_, why, DescribeScreen(), hasPicture ? "\nSee " + FailurePicture : "");
}

}  // namespace engine
