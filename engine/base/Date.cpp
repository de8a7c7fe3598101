/*
 * Turns dates and time spans into text and back, counting in ticks of a ten-millionth of a second.
 * Both parsers draw their numbers from a Scanner, which goes on after a mistake and only remembers
 * it, so a result means nothing until HasReadAll has been asked at the end. The writers take their
 * fields from FormatTimeSpan, which drops the sign and knows no fractions, so they add both
 * themselves.
 */
#include "engine/base/Date.h"

#include <fmt/core.h>

#include <algorithm>
#include <ctime>

namespace engine {

namespace {

using namespace std::chrono;

// One tick is the seventh decimal of a second, so seven digits write every TimeSpan exactly.
constexpr int FractionDigits = 7;

// Reads a text from the left. The first thing that does not fit spoils the whole.
class Scanner {
public:
    explicit Scanner(std::string_view text) : rest_(text) {}

    bool HasReadAll() const { return isSound_ && rest_.empty(); }

    // A miss changes nothing and spoils nothing, so optional signs can be tried. NumberAfter is
    // for the signs that must be there.
    bool Take(char sign) {
        if (!rest_.starts_with(sign)) return false;
        rest_.remove_prefix(1);
        return true;
    }

    int Number(int most) {
        const std::string_view digits = Digits();
        int64_t value = 0;
        // Holding the value at most + 1 after each digit keeps a long row of digits from
        // overflowing, yet still too large: with 59 allowed, "612" goes 6, 60, 60.
        for (const char digit : digits) value = std::min<int64_t>(value * 10 + (digit - '0'), most + 1);
        isSound_ &= value <= most;
        return static_cast<int>(value);
    }

    int NumberAfter(char sign, int most) {
        isSound_ &= Take(sign);
        return Number(most);
    }

    // ":mm:ss[.fffffff]". Further digits are dropped.
    TimeSpan RestOfHour() {
        TimeSpan span = minutes(NumberAfter(':', 59));
        span += seconds(NumberAfter(':', 59));
        if (!Take('.')) return span;
        std::string digits(Digits());
        // Padding or cutting to seven digits makes the number a count of ticks: "25" becomes
        // 2500000, a quarter of a second.
        digits.resize(FractionDigits, '0');
        return span + TimeSpan(std::stoi(digits));
    }

    minutes Offset() {
        if (rest_.empty() || Take('Z')) return {};
        const bool isWest = rest_.starts_with('-');
        minutes offset = hours(NumberAfter(isWest ? '-' : '+', 23));
        offset += minutes(NumberAfter(':', 59));
        // The sign covers the minutes too: "-03:30" is -210 minutes.
        return isWest ? -offset : offset;
    }

private:
    std::string_view Digits() {
        const std::string_view digits = rest_.substr(0, rest_.find_first_not_of("0123456789"));
        rest_.remove_prefix(digits.size());
        // A number needs at least one digit, so an empty run spoils the text.
        isSound_ &= !digits.empty();
        return digits;
    }

    std::string_view rest_;
    bool isSound_ = true;
};

// Without a sign, and empty for a whole second.
std::string FractionText(TimeSpan span) {
    const TimeSpan fraction = abs(span) % seconds(1);
    return fraction == TimeSpan() ? "" : fmt::format(".{:0{}}", fraction.count(), FractionDigits);
}

std::optional<int64_t> PartOf(TimeSpan span, char letter) {
    // Days are the largest unit and are not wrapped; the others are what remains within the next
    // larger one.
    if (letter == 'd') return span / days(1);
    if (letter == 'h') return span / hours(1) % 24;
    if (letter == 'm') return span / minutes(1) % 60;
    if (letter == 's') return span / seconds(1) % 60;
    return std::nullopt;
}

}  // namespace

Date DateOfMachine() {
    const system_clock::time_point now = system_clock::now();
    const std::time_t whole = system_clock::to_time_t(now);
    std::tm local{};
    ::localtime_r(&whole, &local);
    // tm_gmtoff counts seconds east of UTC, with summer time included when it applies.
    return {floor<TimeSpan>(now.time_since_epoch()), duration_cast<minutes>(seconds(local.tm_gmtoff))};
}

std::string DateText(const Date& date) {
    const TimeSpan local = date.Since1970 + date.Offset;
    // Rounding down, not towards zero, keeps the time of day positive before 1970: one hour before
    // it is day -1 at 23:00.
    const days wholeDays = floor<days>(local);
    const year_month_day day{sys_days(wholeDays)};
    std::string fraction = FractionText(local - wholeDays);
    while (fraction.ends_with('0')) fraction.pop_back();
    return fmt::format("{:04}-{:02}-{:02}T{}{}{}{}", static_cast<int>(day.year()), static_cast<unsigned>(day.month()),
                       static_cast<unsigned>(day.day()), FormatTimeSpan(local - wholeDays, "hh:mm:ss"), fraction,
                       date.Offset < minutes() ? '-' : '+', FormatTimeSpan(date.Offset, "hh:mm"));
}

std::optional<Date> ParseDate(std::string_view text) {
    Scanner in(text);
    // Braces are evaluated from left to right.
    const year_month_day date{year(in.Number(9999)), month(in.NumberAfter('-', 12)), day(in.NumberAfter('-', 31))};
    TimeSpan time = hours(in.NumberAfter('T', 23));
    time += in.RestOfHour();
    const minutes offset = in.Offset();
    // The scanner checks only upper limits. ok() also refuses a month or day of zero, and days
    // such as 30 February.
    if (!in.HasReadAll() || !date.ok()) return std::nullopt;
    // The text holds local time: 07:08 at +02:00 is 05:08 in UTC.
    return Date{sys_days(date).time_since_epoch() + time - offset, offset};
}

std::string TimeSpanText(TimeSpan span) {
    return (span < TimeSpan() ? "-" : "") + FormatTimeSpan(span, abs(span) < days(1) ? "hh:mm:ss" : "d.hh:mm:ss") +
           FractionText(span);
}

std::optional<TimeSpan> ParseTimeSpan(std::string_view text) {
    constexpr int MostDays = 4'000'000;  // more than lie between any two dates, and sums of them do not overflow
    Scanner in(text);
    const bool isNegative = in.Take('-');
    TimeSpan span{};
    // A dot before the first colon ends the days, as in "1.02:00:00"; a later one starts the
    // fraction, as in "02:00:00.5".
    if (text.find('.') < text.find(':')) {
        span = days(in.Number(MostDays));
        span += hours(in.NumberAfter('.', 23));
    } else {
        span = hours(in.Number(23));
    }
    span += in.RestOfHour();
    if (!in.HasReadAll()) return std::nullopt;
    return isNegative ? -span : span;
}

std::string FormatTimeSpan(TimeSpan span, std::string_view format) {
    std::string text;
    bool isQuoted = false;
    for (size_t at = 0; at < format.size(); ++at) {
        const char letter = format[at];
        const std::optional<int64_t> part = isQuoted ? std::nullopt : PartOf(abs(span), letter);
        if (part) {
            // The length of the run is the least width, not a limit: 12 days under "d" still give
            // "12".
            const size_t digits = std::min(format.find_first_not_of(letter, at), format.size()) - at;
            text += fmt::format("{:0{}}", *part, digits);
            // The loop's own step passes the last letter of the run.
            at += digits - 1;
        } else if (letter == '\'') {
            isQuoted = !isQuoted;
        } else {
            // A backslash escapes inside quotes too, and one at the very end is copied itself.
            text += letter == '\\' && at + 1 < format.size() ? format[++at] : letter;
        }
    }
    return text;
}

}  // namespace engine
