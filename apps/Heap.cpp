// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built, and the system gives
// memory page by page, when it is first touched. So threads touch it first. Large pages would spare that, but some virtual
// machines then stop the whole program twice a second to map them anew. Small programs don't notice, and use them.
#include "engine/base/RunPart.h"
#include "engine/scene/Stage.h"

#include <sys/mman.h>

#include <condition_variable>
#include <mutex>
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
[[gnu::weak]] void* mallocx(size_t size, int flags);
[[gnu::weak]] void dallocx(void* block, int flags);

// Its extent_hooks_t.
struct HeapHooks {
    void* (*Alloc)(HeapHooks*, void* at, size_t size, size_t alignment, bool* zero, bool* commit, unsigned arena);
    void* Others[8];
};
}

namespace {

// A program that grows gets its memory in parts, which the heap fills from their beginning. Threads touch their pages first.
class PagesAhead {
public:
    PagesAhead() {
        size_t size = sizeof system_;
        mallctl("arena.0.extent_hooks", &system_, &size, nullptr, 0);
        own_ = *system_;
        own_.Alloc = TakePart;
        SetHooks(&own_);
        size_t largest = 32 << 20;  // half of the last part is never used
        for (const char* limit : {"arena.0.retain_grow_limit", "arena.1.retain_grow_limit"})
            mallctl(limit, nullptr, nullptr, &largest, sizeof largest);
    }
    ~PagesAhead() { SetHooks(system_); }

    // The heap believes that what it never used takes no memory, and would not give it back. So it has to use all of that once.
    static void UseAll() {
        constexpr size_t Largest = 32 << 20, Least = 64 << 10;
        std::vector<std::pair<void*, int>> blocks;
        blocks.reserve(100'000);
        takesNoMore_ = true;
        for (const int arena : {0, 1}) {
            const int flags = (arena + 1) << 20 | 1 << 8;  // MALLOCX_ARENA(arena) | MALLOCX_TCACHE_NONE
            for (size_t size = Largest; size >= Least && blocks.size() < blocks.capacity();) {
                if (void* block = mallocx(size, flags)) blocks.emplace_back(block, flags);
                else size /= 2;
            }
        }
        takesNoMore_ = false;
        for (const auto& [block, flags] : blocks) dallocx(block, flags);
    }

private:
    static void SetHooks(HeapHooks* hooks) {
        for (const char* arena : {"arena.0.extent_hooks", "arena.1.extent_hooks"})
            mallctl(arena, nullptr, nullptr, &hooks, sizeof hooks);
    }

    static void* TakePart(HeapHooks*, void* at, size_t size, size_t alignment, bool* zero, bool* commit, unsigned arena) {
        if (takesNoMore_) return nullptr;
        void* data = system_->Alloc(system_, at, size, alignment, zero, commit, arena);
        // Parts grow with the heap. Small programs have small ones: they keep large pages, and waste none of them.
        constexpr size_t SmallPart = 8 << 20;
        if (data && size >= SmallPart) {
            madvise(data, size, MADV_NOHUGEPAGE);
            const std::lock_guard lock(mutex_);
            next_ = static_cast<std::byte*>(data) + Step;  // what lies before is needed now
            rest_ = size - Step;
            changed_.notify_all();
        }
        return data;
    }

    // Allocates nothing: the heap may be waiting for the lock.
    static void Touch(const std::stop_token& stop) {
        constexpr size_t Page = 4096;
        std::unique_lock lock(mutex_);
        while (changed_.wait(lock, stop, [] { return rest_ > 0; })) {
            const size_t size = std::min(rest_, Step);
            std::byte* data = std::exchange(next_, next_ + size);
            rest_ -= size;
            lock.unlock();
            madvise(data, size, MADV_POPULATE_WRITE);
            // Some virtual machines map a page only when the program itself comes to it.
            for (size_t at = 0; at < size; at += Page) static_cast<void>(*static_cast<volatile std::byte*>(data + at));
            lock.lock();
        }
    }

    static constexpr size_t Step = 256 << 10;
    static inline HeapHooks own_, *system_ = nullptr;
    static inline thread_local bool takesNoMore_ = false;
    static inline std::mutex mutex_;
    static inline std::condition_variable_any changed_;
    static inline std::byte* next_ = nullptr;
    static inline size_t rest_ = 0;
    std::jthread threads_[4] = {std::jthread(Touch), std::jthread(Touch), std::jthread(Touch), std::jthread(Touch)};
};

class Heap : public engine::RunPart {
public:
    Heap() {
        if (mallctl) pagesAhead_.emplace();
    }

private:
    static void KeepFreed(ssize_t milliseconds) {  // -1: for ever
        for (const char* arena : {"arena.0.dirty_decay_ms", "arena.1.dirty_decay_ms"})
            mallctl(arena, nullptr, nullptr, &milliseconds, sizeof milliseconds);
    }

    void BeforeLoad(const engine::RunPlan&) override {
        if (!mallctl) return;
        engine::Stage& stage = engine::Stage::Current();
        stage.OnSceneBuilding.Add([](engine::Scene&) { KeepFreed(-1); });  // a city that is being built needs it again
        stage.OnSceneLoaded.Add([this](engine::Scene&) { framesToStart_ = 60; });
    }
    // Nobody sees a frame yet. While memory goes back, frames take twice as long.
    void AfterStart() override {
        framesToStart_ = 0;
        GiveBack();
    }
    // A city that was chosen in the menu has started by then, and somebody looks at it.
    void AfterFrame() override {
        if (framesToStart_ > 0 && --framesToStart_ == 0) givingBack_ = std::jthread(GiveBack);
    }

    static void GiveBack() {
        constexpr const char* GiveBackAll = "arena.4096.purge";
        if (!mallctl) return;
        PagesAhead::UseAll();
        KeepFreed(30'000);
        mallctl(GiveBackAll, nullptr, nullptr, nullptr, 0);
    }

    std::optional<PagesAhead> pagesAhead_;
    std::jthread givingBack_;
    int framesToStart_ = 0;  // of the scene that was loaded last
};
RUN_PART(Heap, 100, "");

}  // namespace
