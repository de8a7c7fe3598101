#include "engine/base/Date.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

using namespace std::chrono_literals;

TEST(Dates, ReadBackAsTheyWereWritten) {
    for (const char* text : {"2031-05-06T07:08:09.25+02:00", "2024-02-29T23:59:59.9999999-03:30", "1970-01-01T00:00:00+00:00",
                             "0001-01-01T00:00:00.0000001+14:00"})
        EXPECT_EQ(DateText(ParseDate(text).value()), text);
    EXPECT_EQ(*ParseDate("2031-05-06T07:00:00+02:00") - *ParseDate("2031-05-06T04:30:00Z"), 30min);
    for (const char* text : {"", "2031-02-30T00:00:00Z", "2031-05-06", "2031-05-06T24:00:00Z", "2031-05-06T07:08:09.Z",
                             "99999999999999999999-05-06T07:08:09Z", "2031-05-06T07:08:09+02:00 "})
        EXPECT_FALSE(ParseDate(text)) << text;
}

TEST(TimeSpans, ReadBackAsTheyWereWritten) {
    const std::pair<TimeSpan, const char*> cases[] = {
        {0s, "00:00:00"}, {1h + 59min + 10500ms, "01:59:10.5000000"}, {-8h, "-08:00:00"}, {-49h - 1ms, "-2.01:00:00.0010000"}};
    for (const auto& [span, text] : cases) {
        EXPECT_EQ(TimeSpanText(span), text);
        EXPECT_EQ(ParseTimeSpan(text), span);
    }
    for (const char* text : {"", "5", "01:60:00", "1.:00:00", "99999999999.00:00:00"})
        EXPECT_FALSE(ParseTimeSpan(text)) << text;
    EXPECT_EQ(FormatTimeSpan(24h + 5min + 10s, "d\\d hh'h 'mm'm 'ss's'"), "1d 00h 05m 10s");
}

}  // namespace
}  // namespace engine
