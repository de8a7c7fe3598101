// The main function of all test programs. Hooks, routines and systems catch what fails and only log it, so a test fails
// when it logs an error outside a LogCapture.
#include "engine/base/CrashReport.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>

namespace {

class UnexpectedErrors : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { before_ = engine::Log::ErrorCount(); }
    void OnTestEnd(const testing::TestInfo& test) override {
        const int errors = engine::Log::ErrorCount() - before_;
        if (errors > 0) ADD_FAILURE_AT(test.file(), test.line()) << errors << " error(s) were logged outside a LogCapture";
    }
    int before_ = 0;
};

// Many tests share a process. Whatever ends it names the one that was running, since those after it are missing.
class LastTest : public testing::EmptyTestEventListener {
    // Ends only what hangs: a slow machine takes minutes where others take seconds.
    static constexpr unsigned MostSeconds = 1200;

    void OnTestStart(const testing::TestInfo& test) override {
        name_ = fmt::format("the last test that ran, {}.{}", test.test_suite_name(), test.name());
        engine::ReportCrashes(name_);
        ::alarm(MostSeconds);
    }
    void OnTestEnd(const testing::TestInfo&) override { ::alarm(0); }
    void OnTestProgramEnd(const testing::UnitTest&) override { engine::ReportCrashes("test"); }

    std::string name_;
};

}  // namespace

#ifdef __SANITIZE_ADDRESS__
extern "C" const char* __asan_default_options() { return "abort_on_error=1"; }
extern "C" const char* __ubsan_default_options() { return "abort_on_error=1"; }
#endif

int main(int count, char** arguments) {
    engine::ReportCrashes("test");
    ::signal(SIGALRM, [](int) { std::abort(); });
    testing::InitGoogleTest(&count, arguments);
    testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
    listeners.Append(new UnexpectedErrors);
    listeners.Append(new LastTest);
    engine::Workers::Shared().SetCount(2);  // other tests keep the other cores busy
    return RUN_ALL_TESTS();
}
