#include "engine/base/Log.h"

#include "engine/base/LogCausedBy.h"
#include "engine/base/LogMarks.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>

namespace engine {
namespace {

std::mutex mutex;
LogCapture* innermost = nullptr;
int errorCount = 0;
bool showsDetails = false;

std::string& Speaker() {
    static auto& speaker = *new std::string;  // static objects may log until the process ends
    return speaker;
}

thread_local const std::string* stranger = nullptr;  // who causes what this thread logs

// Of one kind of line that one address causes.
struct LinesLeft {
    static constexpr double AtOnce = 20, PerSecond = 2.0 / 60;
    using Time = std::chrono::steady_clock;

    double Left = AtOnce;
    Time::time_point Last = Time::now();
    int Omitted = 0;

    void Refill() {
        const Time::time_point now = Time::now();
        Left = std::min(AtOnce, Left + PerSecond * std::chrono::duration<double>(now - std::exchange(Last, now)).count());
    }
};

// None when the line is to be left out, else how many were since the last one. A kind is a format.
std::optional<int> TakeLineOf(const std::string& address, const char* kind) {
    constexpr size_t Many = 10'000;
    static auto& all = *new std::map<std::pair<std::string, const char*>, LinesLeft>;
    if (all.size() > Many) {
        for (auto& [key, lines] : all) lines.Refill();
        std::erase_if(all, [](const auto& entry) { return entry.second.Left >= LinesLeft::AtOnce; });
    }
    LinesLeft& lines = all[{address, kind}];
    lines.Refill();
    if (lines.Left < 1) {
        ++lines.Omitted;
        return std::nullopt;
    }
    --lines.Left;
    return std::exchange(lines.Omitted, 0);
}

constexpr const char* Prefix(LogLevel level) {
    switch (level) {
        case LogLevel::Warning:
            return "warning: ";
        case LogLevel::Error:
            return "error: ";
        default:
            return "";
    }
}

}  // namespace

std::string WithoutMarks(std::string text) {
    for (const std::string_view mark : {"<b>", "</b>"})
        for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos;) text.erase(at, mark.size());
    return text;
}

void Log::Write(LogLevel level, std::string_view text) {
    std::lock_guard lock(mutex);
    std::string line = Speaker().empty() ? std::string(text) : fmt::format("[{}] {}", Speaker(), text);
    if (innermost) {
        innermost->lines_.push_back({level, std::move(line)});
        return;
    }
    if (level == LogLevel::Detail && !showsDetails) return;
    errorCount += level == LogLevel::Error;
    static const char* const wipe = isatty(STDERR_FILENO) ? "\r\x1b[K" : "";  // a progress line may stand there
    line = fmt::format("{}{}{}\n", wipe, Prefix(level), WithoutMarks(std::move(line)));
    std::fwrite(line.data(), 1, line.size(), stderr);
}

void Log::WriteFormatted(LogLevel level, fmt::string_view format, fmt::format_args arguments) {
    std::optional<int> omitted = 0;
    if (stranger) {
        const std::lock_guard lock(mutex);
        if (!innermost && level == LogLevel::Detail && !showsDetails) return;
        if (!innermost) omitted = TakeLineOf(*stranger, format.data());
        if (!omitted) errorCount += level == LogLevel::Error;
    }
    if (!omitted) return;
    std::string text = fmt::vformat(format, arguments);
    if (*omitted > 0) text += fmt::format(" ({} more of these from {} were left out)", *omitted, *stranger);
    Write(level, text);
}

LogCausedBy::LogCausedBy(const std::string& address) : outer_(std::exchange(stranger, &address)) {}
LogCausedBy::~LogCausedBy() { stranger = outer_; }

void Log::SetSpeaker(std::string_view name) {
    std::lock_guard lock(mutex);
    Speaker() = name;
}

void Log::ShowDetails() {
    std::lock_guard lock(mutex);
    showsDetails = true;
}

int Log::ErrorCount() {
    std::lock_guard lock(mutex);
    return errorCount;
}

LogCapture::LogCapture() {
    std::lock_guard lock(mutex);
    outer_ = innermost;
    innermost = this;
}

LogCapture::~LogCapture() {
    std::lock_guard lock(mutex);
    innermost = outer_;
}

bool LogCapture::Contains(std::string_view part) const {
    for (const LogLine& line : lines_)
        if (line.Text.find(part) != std::string::npos) return true;
    return false;
}

int LogCapture::Count(LogLevel level) const {
    int count = 0;
    for (const LogLine& line : lines_) count += line.Level == level;
    return count;
}

}  // namespace engine
