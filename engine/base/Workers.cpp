#include "engine/base/Workers.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

namespace engine {
namespace {

using Clock = std::chrono::steady_clock;

// A thread without work first watches for more, which costs its core; then lets other programs run in between; then
// sleeps, from which it takes some 50 microseconds to return.
constexpr auto WatchFor = std::chrono::microseconds(50);
constexpr auto StayUpFor = std::chrono::milliseconds(1);
// How long one waits for others, at most, before it helps them.
constexpr Clock::duration Patience = std::chrono::microseconds(20);

void Pause() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}

// Waits until `ready`, for as long as it may. False when it gave up.
template <typename F>
bool StayUp(Clock::duration most, F&& ready) {
    const auto since = Clock::now();
    for (;;) {
        for (int i = 0; i < 32; ++i) {
            if (ready()) return true;
            Pause();
        }
        const auto idle = Clock::now() - since;
        if (idle > most) return false;
        if (idle > WatchFor) std::this_thread::yield();
    }
}

thread_local int thisThread = 0;

// A loop, and how many of its parts this is about. One word, so both change at once.
struct Tally {
    uint32_t Loop = 0;
    int32_t Parts = 0;
    friend bool operator==(const Tally&, const Tally&) = default;
};
static_assert(std::atomic<Tally>::is_always_lock_free);

}  // namespace

// Cores that exchange a cache line wait for it, up to half a microsecond. So each line here has one writer, apart from
// the parts that a late thread loses to others, and all that a thread must know to begin lies in one.
struct Workers::Inside {
    struct Thread {
        // Each begins with the same share of every loop, so that entities stay in the cache of one core from system to
        // system.
        alignas(64) std::atomic<Tally> Taken;  // of its share, by whomever
        alignas(64) std::atomic<Tally> Done;   // by this thread
    };
    std::vector<Thread> team;  // [0] is the caller

    alignas(64) std::atomic<Tally> now;  // threads wait for it to change
    Call call = nullptr;                 // these two change only while every part is done
    const void* work = nullptr;
    std::atomic<bool> closing{false};

    alignas(64) std::atomic<int> asleep{0};
    std::atomic<uint32_t> alarm{0};

    alignas(64) std::atomic<bool> busy{false};
    bool used = false;
    std::vector<std::thread> threads;

    alignas(64) std::atomic<int> failedPart{INT_MAX};
    std::exception_ptr failure;  // of failedPart
    std::atomic_flag failureLock;

    void Do(int part) {
        try {
            call(work, part);
        } catch (...) {
            while (failureLock.test_and_set(std::memory_order_acquire)) Pause();
            if (part < failedPart) {
                failedPart = part;
                failure = std::current_exception();
            }
            failureLock.clear(std::memory_order_release);
        }
    }

    // The next part of a share that nobody took; -1 when there is none, or the loop is over.
    int Take(size_t share, Tally loop) {
        const int64_t parts = loop.Parts, count = static_cast<int64_t>(team.size());
        const int begin = static_cast<int>(parts * share / count), end = static_cast<int>(parts * (share + 1) / count);
        std::atomic<Tally>& taken = team[share].Taken;
        for (Tally seen = taken.load(std::memory_order_acquire);;) {
            const int next = begin + (seen.Loop == loop.Loop ? seen.Parts : 0);
            // Whatever was taken in another loop was taken before this one, as long as this one is going on.
            if (next >= end || now.load(std::memory_order_acquire) != loop) return -1;
            if (taken.compare_exchange_weak(seen, {loop.Loop, next + 1 - begin}, std::memory_order_acq_rel)) return next;
        }
    }

    // Does what is left of a share, and adds it to what the thread has done in this loop.
    void DoShare(size_t share, size_t thread, Tally loop) {
        int did = 0;
        for (int part; (part = Take(share, loop)) >= 0; ++did) Do(part);
        if (did == 0) return;
        std::atomic<Tally>& done = team[thread].Done;
        const Tally before = done.load(std::memory_order_relaxed);
        done.store({loop.Loop, did + (before.Loop == loop.Loop ? before.Parts : 0)}, std::memory_order_release);
    }
    bool IsDone(Tally loop) const {
        int done = 0;
        for (const Thread& thread : team) {
            const Tally its = thread.Done.load(std::memory_order_acquire);
            if (its.Loop == loop.Loop) done += its.Parts;
        }
        return done == loop.Parts;
    }

    // What another thread was to do lies in the cache of its core. Taking it over pays only if that thread is late: when it
    // takes much longer than this one did.
    template <typename F>
    void DoParts(size_t thread, Tally loop, F&& isOver) {
        const auto start = Clock::now();
        DoShare(thread, thread, loop);
        if (StayUp(std::min(Clock::now() - start, Patience), isOver)) return;
        for (size_t i = 1; i < team.size(); ++i) DoShare((thread + i) % team.size(), thread, loop);
    }

    void ThreadMain(size_t thread, Tally seen) {
        thisThread = static_cast<int>(thread);
        const auto isCalled = [&] { return now.load(std::memory_order_acquire) != seen || closing; };
        while (!closing) {
            if (!StayUp(StayUpFor, isCalled)) Sleep(isCalled);
            seen = now.load(std::memory_order_acquire);
            DoParts(thread, seen, isCalled);
        }
    }

    // Who calls does so and then looks for sleepers. Who falls asleep says so and then looks for a call.
    template <typename F>
    void Sleep(F&& isCalled) {
        const uint32_t before = alarm;
        ++asleep;
        if (!isCalled()) alarm.wait(before);
        --asleep;
    }
    void WakeSleepers() {
        if (asleep == 0) return;
        ++alarm;
        alarm.notify_all();
    }

    void Start(int count) {
        closing = false;
        team = std::vector<Thread>(count);
        now = Tally{now.load().Loop + 1, 0};  // nothing is left of loops before
        for (int i = 1; i < count; ++i) threads.emplace_back([this, i, seen = now.load()] { ThreadMain(i, seen); });
    }
    void Stop() {
        closing = true;
        WakeSleepers();
        for (std::thread& thread : threads) thread.join();
        threads.clear();
    }
};

Workers& Workers::Shared() {
    static Workers workers(static_cast<int>(std::thread::hardware_concurrency()));
    return workers;
}

Workers::Workers(int count) : inside_(std::make_unique<Inside>()) { SetCount(count); }
Workers::~Workers() { inside_->Stop(); }

void Workers::SetCount(int count) {
    count = std::max(count, 1);
    if (count == count_) return;
    inside_->Stop();
    inside_->Start(count);
    count_ = count;
}

int Workers::ThisThread() { return thisThread; }

void Workers::Wake() {
    if (std::exchange(inside_->used, false)) inside_->WakeSleepers();
}

void Workers::RunParts(int parts, Call call, const void* work) {
    if (parts <= 0) return;
    Inside& in = *inside_;
    if (parts == 1) return call(work, 0);
    if (count_ == 1 || in.busy.exchange(true, std::memory_order_acquire)) {
        std::exception_ptr first;
        for (int part = 0; part < parts; ++part) {
            try {
                call(work, part);
            } catch (...) {
                if (!first) first = std::current_exception();
            }
        }
        if (first) std::rethrow_exception(first);
        return;
    }

    in.used = true;
    in.call = call;
    in.work = work;
    const Tally loop{in.now.load(std::memory_order_relaxed).Loop + 1, parts};
    in.now = loop;
    in.WakeSleepers();
    const auto isDone = [&] { return in.IsDone(loop); };
    in.DoParts(0, loop, isDone);
    StayUp(Clock::duration::max(), isDone);

    std::exception_ptr failure;
    if (in.failedPart != INT_MAX) {
        failure = std::exchange(in.failure, nullptr);
        in.failedPart = INT_MAX;
    }
    in.busy.store(false, std::memory_order_release);
    if (failure) std::rethrow_exception(failure);
}

}  // namespace engine
