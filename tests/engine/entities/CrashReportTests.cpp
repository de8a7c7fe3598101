#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <csignal>

namespace engine {
namespace {

void (*act)() = nullptr;

struct FatalSystem : System {
    void OnUpdate() override { act(); }
};
SYSTEM(FatalSystem);

int Fall(volatile int* depth) {
    if (*depth < 0) return 0;  // never
    volatile int room[1000] = {*depth + 1};
    return Fall(room) + room[0];
}

[[maybe_unused]] void FallOnAWorker() {
    Workers::Shared().SetCount(2);
    Workers::Shared().Run(2, [](int part) {
        volatile int depth = 0;
        if (part == 0) ::pause();  // on the main thread, until the other one has ended the process
        Fall(&depth);
    });
}

[[maybe_unused]] void CallNowhere() {
    void (*volatile nowhere)() = nullptr;
    nowhere();
    nowhere = nullptr;  // else the call would be a jump, and this function not on the stack
}

TEST(Crashes, TellTheSystemAndTheStack) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const struct {
        void (*Act)();
        int Signal;
        const char* Log;
    } cases[] = {
        {[] { std::abort(); }, SIGABRT,
         "error: test: Aborted. Peer: main. System: .*FatalSystem.*SystemSlot::Update.* at Schedule"},
#ifndef __SANITIZE_ADDRESS__  // which reports these itself
        {CallNowhere, SIGSEGV, "Segmentation fault.*CallNowhere.* at CrashReportTests"},
        {FallOnAWorker, SIGSEGV, "Segmentation fault.*FatalSystem.*Fall.* at CrashReportTests"},
#endif
    };
    for (const auto& each : cases) {
        act = each.Act;
        World world;
        world.CreateSystem<FatalSystem, SimulationPhase>();
        EXPECT_EXIT(world.Frame(0.1f), testing::KilledBySignal(each.Signal), each.Log);
    }
}

}  // namespace
}  // namespace engine
