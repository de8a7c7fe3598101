#include "engine/base/Log.h"

#include "engine/base/LogMarks.h"

#include <unistd.h>

#include <cstdio>
#include <mutex>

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
    Write(level, fmt::vformat(format, arguments));
}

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
