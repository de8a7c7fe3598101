// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built, and the system gives
// memory page by page, when it is first touched. So the heap uses large pages, and a thread touches them first.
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

// Touches the pages of the part that the heap took from the system last. The heap fills it from its beginning.
class PagesAhead {
public:
    PagesAhead() {
        size_t size = sizeof system_;
        mallctl(Hooks, &system_, &size, nullptr, 0);
        own_ = *system_;
        own_.Alloc = TakePart;
        HeapHooks* own = &own_;
        mallctl(Hooks, nullptr, nullptr, &own, sizeof own);
        size_t largest = 32 << 20;  // half of the last part is never used
        mallctl("arena.0.retain_grow_limit", nullptr, nullptr, &largest, sizeof largest);
    }
    ~PagesAhead() { mallctl(Hooks, nullptr, nullptr, &system_, sizeof system_); }

    // The heap believes that what it never used takes no memory, and would not give it back. So it has to use all of that once.
    static void UseAll() {
        constexpr int OfFirstArena = 1 << 20 | 1 << 8;  // MALLOCX_ARENA(0) | MALLOCX_TCACHE_NONE
        constexpr size_t Largest = 32 << 20, Least = 64 << 10;
        std::vector<void*> blocks;
        blocks.reserve(100'000);
        takesNoMore_ = true;
        for (size_t size = Largest; size >= Least && blocks.size() < blocks.capacity();) {
            if (void* block = mallocx(size, OfFirstArena)) blocks.push_back(block);
            else size /= 2;
        }
        takesNoMore_ = false;
        for (void* block : blocks) dallocx(block, OfFirstArena);
    }

private:
    static constexpr const char* Hooks = "arena.0.extent_hooks";  // of the main thread

    static void* TakePart(HeapHooks*, void* at, size_t size, size_t alignment, bool* zero, bool* commit, unsigned arena) {
        if (takesNoMore_) return nullptr;
        void* data = system_->Alloc(system_, at, size, alignment, zero, commit, arena);
        // Parts grow with the heap. Small programs have small ones, and waste none of them.
        constexpr size_t SmallPart = 16 << 20;
        if (data && size >= SmallPart) {
            const std::lock_guard lock(mutex_);
            next_ = static_cast<std::byte*>(data);
            rest_ = size;
            changed_.notify_one();
        }
        return data;
    }

    // Allocates nothing: the heap may be waiting for the lock.
    static void Touch(const std::stop_token& stop) {
        constexpr size_t Step = 2 << 20, SmallPage = 4096;
        std::unique_lock lock(mutex_);
        while (changed_.wait(lock, stop, [] { return rest_ > Step; })) {
            std::byte* data = next_ += Step;  // what lies before is in use by now
            rest_ -= Step;
            const size_t size = std::min(rest_, Step);
            lock.unlock();
            madvise(data, size, MADV_POPULATE_WRITE);
            // Some virtual machines map a page only when the program itself comes to it.
            for (size_t at = 0; at < size; at += SmallPage) static_cast<void>(*static_cast<volatile std::byte*>(data + at));
            lock.lock();
        }
    }

    static inline HeapHooks own_, *system_ = nullptr;
    static inline thread_local bool takesNoMore_ = false;
    static inline std::mutex mutex_;
    static inline std::condition_variable_any changed_;
    static inline std::byte* next_ = nullptr;
    static inline size_t rest_ = 0;
    std::jthread thread_{Touch};
};

class Heap : public engine::RunPart {
public:
    Heap() {
        if (!mallctl) return;
        KeepFreed(-1);  // a city that is being built needs it again
        pagesAhead_.emplace();
    }

private:
    static void KeepFreed(ssize_t milliseconds) {  // -1: for ever
        for (const char* arena : {"arena.0.dirty_decay_ms", "arena.1.dirty_decay_ms"})
            mallctl(arena, nullptr, nullptr, &milliseconds, sizeof milliseconds);
    }

    void BeforeLoad(const engine::RunPlan&) override {
        engine::Stage::Current().OnSceneLoaded.Add([this](engine::Scene&) { framesToStart_ = 60; });
    }
    void AfterStart() override { GiveBack(); }
    // A city that was chosen in the menu has started by then.
    void AfterFrame() override {
        if (framesToStart_ > 0 && --framesToStart_ == 0) GiveBack();
    }

    void GiveBack() {
        constexpr const char* GiveBackAll = "arena.4096.purge";
        framesToStart_ = 0;
        if (!mallctl) return;
        givingBack_ = std::jthread([] {
            PagesAhead::UseAll();
            KeepFreed(30'000);
            mallctl(GiveBackAll, nullptr, nullptr, nullptr, 0);
        });
    }

    std::optional<PagesAhead> pagesAhead_;
    std::jthread givingBack_;
    int framesToStart_ = 0;  // of the scene that was loaded last
};
RUN_PART(Heap, 100, "");

}  // namespace
