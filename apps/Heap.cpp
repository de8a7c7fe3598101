// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built.
#include "engine/base/RunPart.h"

#include <sys/prctl.h>

extern "C" {

// jemalloc reads this before main. What was freed goes back to the system after a while, also when nobody allocates. Few
// arenas, since each takes some large pages of its own. All sizes come from them, so that what was freed serves for anything.
// Small blocks come by the million, so they lie in few groups of 32 KB: the heap notes 128 bytes about each group.
// A small block may come out of a freed one that is up to 4,096 times as large, not just 64 times: without a graphics card the
// driver wants hundreds of blocks in each frame, and with memory that was never touched the frame takes 15 ms longer.
extern const char* malloc_conf;
const char* malloc_conf =
    "thp:always,background_thread:true,dirty_decay_ms:30000,narenas:2,oversize_threshold:0,"
    "slab_sizes:17-512:8,lg_extent_max_active_fit:12";

// Of jemalloc; not there in builds with a sanitizer, which bring a heap of their own.
[[gnu::weak]] int mallctl(const char* name, void* old, size_t* oldSize, void* value, size_t size);
}

namespace {

class Heap : public engine::RunPart {
    // Some virtual machines look twice a second which memory is in use. If it lies in large pages, a frame then takes 10 ms
    // longer. Without a window only the start counts: that of a large city takes half as long again with small pages.
    void BeforeLoad(const engine::RunPlan& plan) override {
        prctl(PR_SET_THP_DISABLE, plan.HasWindow, 0, 0, 0);
        KeepLargeBlocks();
    }

    // The first arena is there before the options are read. It would give back each free block of 8 MB at once, and the next
    // frame would have to touch all of it anew.
    static void KeepLargeBlocks() {
        size_t never = size_t{1} << 60;
        if (mallctl) mallctl("arena.0.oversize_threshold", nullptr, nullptr, &never, sizeof never);
    }

    // Nobody sees a frame yet. While memory goes back, frames take twice as long.
    void AfterStart() override {
        constexpr const char* GiveBackAll = "arena.4096.purge";
        if (mallctl) mallctl(GiveBackAll, nullptr, nullptr, nullptr, 0);
    }
};
RUN_PART(Heap, 100, "");

}  // namespace
