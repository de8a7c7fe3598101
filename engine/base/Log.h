#pragma once

#include <fmt/core.h>

#include <string>
#include <string_view>
#include <vector>

namespace engine {

// A detail tells a programmer what a part does. What players and the owners of servers can use is information.
enum class LogLevel { Detail, Information, Warning, Error };

struct LogLine {
    LogLevel Level;
    std::string Text;
};

// The one log of the process, written to standard error. Any thread may write; lines appear whole and in order.
namespace Log {

void Write(LogLevel level, std::string_view text);
void WriteFormatted(LogLevel level, fmt::string_view format, fmt::format_args arguments);
// Lines begin with this name in brackets, unless it is empty. Peers set it.
void SetSpeaker(std::string_view name);
void ShowDetails();  // else they reach nobody but a LogCapture
int ErrorCount();    // since the process began, without those that a LogCapture took

template <typename... Arguments>
void Detail(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WriteFormatted(LogLevel::Detail, format, fmt::make_format_args(arguments...));
}
template <typename... Arguments>
void Information(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WriteFormatted(LogLevel::Information, format, fmt::make_format_args(arguments...));
}
template <typename... Arguments>
void Warning(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WriteFormatted(LogLevel::Warning, format, fmt::make_format_args(arguments...));
}
template <typename... Arguments>
void Error(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    WriteFormatted(LogLevel::Error, format, fmt::make_format_args(arguments...));
}

}  // namespace Log

// Takes the log's lines while it lives, instead of letting them reach the console. Captures nest; the innermost takes.
class LogCapture {
public:
    LogCapture();
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    const std::vector<LogLine>& Lines() const { return lines_; }
    bool Contains(std::string_view part) const;
    int Count(LogLevel level) const;
    void Clear() { lines_.clear(); }

private:
    friend void Log::Write(LogLevel level, std::string_view text);
    std::vector<LogLine> lines_;
    LogCapture* outer_;
};

}  // namespace engine
