#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

using TimeSpan = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;

// A moment, with the time zone in which it is written.
struct Date {
    TimeSpan Since1970{};  // in UTC
    std::chrono::minutes Offset{};

    friend bool operator==(const Date&, const Date&) = default;
    friend TimeSpan operator-(const Date& later, const Date& earlier) { return later.Since1970 - earlier.Since1970; }
    friend Date operator+(const Date& date, TimeSpan span) { return {date.Since1970 + span, date.Offset}; }
};

Date DateOfMachine();  // the game asks its Clock instead

// ISO 8601, "2031-05-06T07:08:09.25+02:00". Reading also takes "Z" for the offset, and none for UTC.
std::string DateText(const Date& date);
std::optional<Date> ParseDate(std::string_view text);

// [-][d.]hh:mm:ss[.fffffff]
std::string TimeSpanText(TimeSpan span);
std::optional<TimeSpan> ParseTimeSpan(std::string_view text);

// For people, without a sign. d, h, m and s stand for days, hours, minutes and seconds, with as many digits as the letter is
// repeated. What stands in single quotes or behind a backslash is copied: hh'h 'mm'm' gives "01h 05m".
std::string FormatTimeSpan(TimeSpan span, std::string_view format);

}  // namespace engine
