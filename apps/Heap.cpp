// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built. In large pages that
// takes a quarter less time, since each page costs a call into the system when it is first touched.
#include "engine/base/RunPart.h"

extern "C" {

// jemalloc reads this before main. What was freed goes back to the system after half a minute, also while nobody allocates:
// sooner, a city that is being built would need it again. Few arenas, since each takes some large pages of its own.
extern const char* malloc_conf;
const char* malloc_conf = "thp:always,background_thread:true,dirty_decay_ms:30000,narenas:2";

// Of jemalloc; not there in builds with a sanitizer, which bring a heap of their own.
[[gnu::weak]] int mallctl(const char* name, void* old, size_t* oldSize, void* value, size_t size);
}

namespace {

class Heap : public engine::RunPart {
    void AfterStart() override {
        constexpr const char* GiveBackAll = "arena.4096.purge";
        if (mallctl) mallctl(GiveBackAll, nullptr, nullptr, nullptr, 0);
    }
};
RUN_PART(Heap, 100, "");

}  // namespace
