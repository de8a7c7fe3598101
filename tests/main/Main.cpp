// The main function of all test programs. Hooks, routines and systems catch what fails and only log it, so a test fails
// when it logs an error outside a LogCapture.
#include "engine/base/CrashReport.h"
#include "engine/base/Log.h"

#include <gtest/gtest.h>

namespace {

class UnexpectedErrors : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { before_ = engine::Log::ErrorCount(); }
    void OnTestEnd(const testing::TestInfo& test) override {
        const int errors = engine::Log::ErrorCount() - before_;
        if (errors > 0) ADD_FAILURE_AT(test.file(), test.line()) << errors << " error(s) were logged outside a LogCapture";
    }
    int before_ = 0;
};

}  // namespace

int main(int count, char** arguments) {
    engine::ReportCrashes("test");
    testing::InitGoogleTest(&count, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new UnexpectedErrors);
    return RUN_ALL_TESTS();
}
