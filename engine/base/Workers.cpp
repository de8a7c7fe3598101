#include "engine/base/Workers.h"

#include "engine/base/CrashReport.h"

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

using Steady = std::chrono::steady_clock;

// An idle thread backs off in three stages: it spins, then yields its core to other programs, then sleeps. Waking it from sleep
// takes about 50 microseconds.
constexpr auto WatchFor = std::chrono::microseconds(50);
constexpr auto StayUpFor = std::chrono::milliseconds(1);
// A thread that has done its share waits at most this long before it steals parts from the others.
constexpr Steady::duration LongestWatch = std::chrono::microseconds(20);

void Pause() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}

// Spins, and later yields, until `ready` holds. False when the time has run out.
template <typename F>
bool StayUp(Steady::duration most, F&& ready) {
    const auto since = Steady::now();
    for (;;) {
        for (int i = 0; i < 32; ++i) {
            if (ready()) return true;
            Pause();
        }
        const auto idle = Steady::now() - since;
        if (idle > most) return false;
        if (idle > WatchFor) std::this_thread::yield();
    }
}

thread_local int thisThread = 0;

// A loop's serial number and a count of its parts, packed into one atomic word. The number tells stale counts from current
// ones, so no count needs a reset.
struct Tally {
    uint32_t Loop = 0;
    int32_t Parts = 0;
    friend bool operator==(const Tally&, const Tally&) = default;
};
static_assert(std::atomic<Tally>::is_always_lock_free);

}  // namespace

// The layout avoids false sharing, since moving a cache line between cores takes up to half a microsecond. Each line has one
// writer, except when parts are stolen, and all that a thread needs to begin a loop lies in one line.
struct Workers::Inside {
    struct Thread {
        // A thread gets the same share of every loop, so that its entities stay in the cache of its core from system to system.
        alignas(64) std::atomic<Tally> Taken;  // parts of its share that any thread has claimed
        alignas(64) std::atomic<Tally> Done;   // parts that this thread has finished
    };
    std::vector<Thread> team;  // [0] is the caller

    alignas(64) std::atomic<Tally> now;  // the current loop; idle threads wait for it to change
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

    // Claims the next free part of a share by compare-and-swap. -1 when none is left, or the loop is over.
    int Take(size_t share, Tally loop) {
        const int64_t parts = loop.Parts, count = static_cast<int64_t>(team.size());
        const int begin = static_cast<int>(parts * share / count), end = static_cast<int>(parts * (share + 1) / count);
        std::atomic<Tally>& taken = team[share].Taken;
        for (Tally seen = taken.load(std::memory_order_acquire);;) {
            const int next = begin + (seen.Loop == loop.Loop ? seen.Parts : 0);
            // While this loop is current, a count with another number is from an earlier loop and stands for 0.
            if (next >= end || now.load(std::memory_order_acquire) != loop) return -1;
            if (taken.compare_exchange_weak(seen, {loop.Loop, next + 1 - begin}, std::memory_order_acq_rel)) return next;
        }
    }

    // Runs the free parts of a share, and adds them to the count that the thread has done in this loop.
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

    // Work stealing, with a delay. Another thread's share lies in the cache of its core, so stealing pays only when that thread
    // is late: when it takes much longer than this one did.
    template <typename F>
    void DoParts(size_t thread, Tally loop, F&& isOver) {
        const auto start = Steady::now();
        DoShare(thread, thread, loop);
        if (StayUp(std::min(Steady::now() - start, LongestWatch), isOver)) return;
        for (size_t i = 1; i < team.size(); ++i) DoShare((thread + i) % team.size(), thread, loop);
    }

    void ThreadMain(size_t thread, Tally seen) {
        CrashStack crashStack;
        thisThread = static_cast<int>(thread);
        const auto isCalled = [&] { return now.load(std::memory_order_acquire) != seen || closing; };
        while (!closing) {
            if (!StayUp(StayUpFor, isCalled)) Sleep(isCalled);
            seen = now.load(std::memory_order_acquire);
            DoParts(thread, seen, isCalled);
        }
    }

    // No wake-up is lost: the caller publishes the loop and then checks for sleepers, while a worker announces its sleep and
    // then checks for a loop. Both use sequentially consistent atomics.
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
        now = Tally{now.load().Loop + 1, 0};  // an empty loop, so that new threads find no old parts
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
    StayUp(Steady::duration::max(), isDone);

    std::exception_ptr failure;
    if (in.failedPart != INT_MAX) {
        failure = std::exchange(in.failure, nullptr);
        in.failedPart = INT_MAX;
    }
    in.busy.store(false, std::memory_order_release);
    if (failure) std::rethrow_exception(failure);
}

}  // namespace engine
