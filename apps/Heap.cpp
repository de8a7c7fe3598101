// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built.
#include "engine/base/RunPart.h"
#include "engine/scene/Stage.h"

#include <cpuid.h>
#include <sys/mman.h>
#include <sys/prctl.h>

#include <fstream>
#include <thread>

extern "C" {

// jemalloc reads this before main. What was freed goes back to the system after a while, also when nobody allocates. Few
// arenas, since each takes some large pages of its own. All sizes come from them, so that what was freed serves for anything.
// Small blocks come by the million, so they lie in few groups of 32 KB: the heap notes 128 bytes about each group.
extern const char* malloc_conf;
const char* malloc_conf =
    "thp:always,background_thread:true,dirty_decay_ms:30000,narenas:2,oversize_threshold:0,"
    "slab_sizes:17-512:8";

// Of jemalloc; not there in builds with a sanitizer, which bring a heap of their own.
[[gnu::weak]] int mallctl(const char* name, void* old, size_t* oldSize, void* value, size_t size);
}

namespace {

class Heap : public engine::RunPart {
    void BeforeLoad(const engine::RunPlan&) override {
        if (!mallctl) return;
        engine::Stage& stage = engine::Stage::Current();
        stage.OnSceneBuilding.Add([](engine::Scene&) { PrepareToBuild(); });
        stage.OnSceneLoaded.Add([this](engine::Scene&) { framesToStart_ = 60; });
    }
    // Nobody sees a frame yet. While memory goes back, frames take twice as long.
    void AfterStart() override {
        framesToStart_ = 0;
        if (mallctl) Settle();
    }
    // A city that was chosen in the menu has started by then, and somebody looks at it.
    void AfterFrame() override {
        if (framesToStart_ > 0 && --framesToStart_ == 0) settling_ = std::jthread(Settle);
    }

    // What is freed now is needed again soon, and large pages are there the soonest.
    static void PrepareToBuild() {
        KeepFreed(-1);
        ::prctl(PR_SET_THP_DISABLE, 0, 0, 0, 0);
    }

    static void Settle() {
        constexpr const char* GiveBackAll = "arena.4096.purge";
        mallctl(GiveBackAll, nullptr, nullptr, nullptr, 0);
        KeepFreed(30'000);
        if (IsVirtualMachine()) UseSmallPages();
    }

    static void KeepFreed(ssize_t milliseconds) {  // -1: for ever
        for (const char* arena : {"arena.0.dirty_decay_ms", "arena.1.dirty_decay_ms"})
            mallctl(arena, nullptr, nullptr, &milliseconds, sizeof milliseconds);
    }

    static bool IsVirtualMachine() {
        unsigned a = 0, b = 0, c = 0, d = 0;
        return __get_cpuid(1, &a, &b, &c, &d) && c >> 31;
    }

    // Some virtual machines hold up all threads twice a second, to map large pages anew. To call a part of one cold splits it.
    static void UseSmallPages() {
        constexpr uintptr_t Large = 2 << 20, Small = 4096;
        ::prctl(PR_SET_THP_DISABLE, 1, 0, 0, 0);
        std::ifstream maps("/proc/self/maps");
        for (std::string line; std::getline(maps, line);) {
            uintptr_t from = 0, to = 0;
            int length = 0;  // of what fits: memory that belongs to no file
            std::sscanf(line.c_str(), "%zx-%zx rw-p %*x 00:00 0%n", &from, &to, &length);
            if (length == 0) continue;
            for (uintptr_t page = (from + Large - 1) / Large * Large; page + Large <= to; page += Large)
                ::madvise(reinterpret_cast<void*>(page), Small, MADV_COLD);
        }
    }

    std::jthread settling_;
    int framesToStart_ = 0;  // of the scene that was loaded last
};
RUN_PART(Heap, 100, "");

}  // namespace
