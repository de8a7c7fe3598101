#include "engine/base/LogCausedBy.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(Log, IsNotFilledByOneStranger) {
    const std::string stranger = "203.0.113.5", other = "203.0.113.6";
    testing::internal::CaptureStderr();
    for (int i = 0; i < 1000; ++i) {
        const LogCausedBy sender(stranger);
        Log::Information("his line {}.", i);
    }
    for (const std::string* address : {&stranger, &other}) {
        const LogCausedBy sender(*address);
        Log::Information("another kind from {}", *address);
    }
    for (int i = 0; i < 100; ++i) Log::Information("our line {}.", i);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, HasSubstr("his line 19."));
    EXPECT_THAT(log, Not(HasSubstr("his line 25.")));
    for (const char* line : {"another kind from 203.0.113.5", "another kind from 203.0.113.6", "our line 99."})
        EXPECT_THAT(log, HasSubstr(line));
}

}  // namespace
}  // namespace engine
