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

void Pause() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#endif
}

// Waits until `ready`, for StayUpFor at most. False when it gave up.
template <typename F>
bool StayUp(F&& ready) {
    const auto since = Clock::now();
    for (;;) {
        for (int i = 0; i < 32; ++i) {
            if (ready()) return true;
            Pause();
        }
        const auto idle = Clock::now() - since;
        if (idle > StayUpFor) return false;
        if (idle > WatchFor) std::this_thread::yield();
    }
}

// The parts that are left to a thread, begin and end in one word: who takes one knows whether it exists.
constexpr uint64_t Range(int begin, int end) { return static_cast<uint64_t>(end) << 32 | static_cast<uint32_t>(begin); }
constexpr int FirstOf(uint64_t range) {
    const uint32_t begin = static_cast<uint32_t>(range);
    return begin < range >> 32 ? static_cast<int>(begin) : -1;
}

}  // namespace

struct Workers::Inside {
    // Each thread begins with the same part of every loop, so that entities stay in the cache of one core from system
    // to system. Then it helps the others.
    struct alignas(64) Share {
        std::atomic<uint64_t> Left{0};
    };
    std::vector<Share> shares;  // [0] is the caller's

    alignas(64) std::atomic<uint32_t> loop{0};  // counts them; threads wait for it to change
    std::atomic<int> asleep{0};
    std::atomic<bool> closing{false};
    Call call = nullptr;  // these two change only while every part is done
    const void* work = nullptr;

    alignas(64) std::atomic<int> done{0};
    std::atomic<bool> busy{false};
    bool used = false;

    std::atomic<int> failedPart{INT_MAX};
    std::exception_ptr failure;  // of failedPart
    std::atomic_flag failureLock;

    std::vector<std::thread> threads;

    void Do(Call what, const void* of, int part) {
        try {
            what(of, part);
        } catch (...) {
            while (failureLock.test_and_set(std::memory_order_acquire)) Pause();
            if (part < failedPart) {
                failedPart = part;
                failure = std::current_exception();
            }
            failureLock.clear(std::memory_order_release);
        }
    }

    // Takes parts until none is left. Returns how many it did.
    int TakeParts(size_t thread) {
        int mine = 0;
        for (size_t i = 0; i < shares.size(); ++i) {
            std::atomic<uint64_t>& left = shares[(thread + i) % shares.size()].Left;
            while (FirstOf(left.load(std::memory_order_relaxed)) >= 0) {
                const int part = FirstOf(left.fetch_add(1, std::memory_order_acq_rel));
                if (part < 0) break;
                Do(call, work, part);
                ++mine;
            }
        }
        return mine;
    }

    void ThreadMain(size_t thread) {
        uint32_t seen = loop;
        while (!closing) {
            if (!StayUp([&] { return loop.load(std::memory_order_acquire) != seen; })) {
                // Who begins a loop counts it and then looks for sleepers; `wait` looks at the count after this.
                asleep.fetch_add(1, std::memory_order_seq_cst);
                loop.wait(seen, std::memory_order_seq_cst);
                asleep.fetch_sub(1, std::memory_order_seq_cst);
            }
            seen = loop.load(std::memory_order_acquire);
            if (const int mine = TakeParts(thread)) {
                done.fetch_add(mine, std::memory_order_acq_rel);
                done.notify_one();
            }
        }
    }

    void GetUp() {
        loop.fetch_add(1, std::memory_order_seq_cst);
        if (asleep.load(std::memory_order_seq_cst) > 0) loop.notify_all();
    }

    void Start(int count) {
        closing = false;
        shares = std::vector<Share>(count);
        for (int i = 1; i < count; ++i) threads.emplace_back([this, i] { ThreadMain(i); });
    }
    void Stop() {
        closing = true;
        GetUp();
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

void Workers::Wake() {
    if (!inside_->used) return;
    inside_->used = false;
    inside_->GetUp();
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
    in.done.store(0, std::memory_order_relaxed);
    const int64_t count = count_;
    for (int64_t i = 0; i < count; ++i) {
        const int begin = static_cast<int>(parts * i / count), end = static_cast<int>(parts * (i + 1) / count);
        in.shares[i].Left.store(Range(begin, end), std::memory_order_release);
    }
    in.GetUp();
    const int others = parts - in.TakeParts(0);
    if (!StayUp([&] { return in.done.load(std::memory_order_acquire) == others; }))
        for (int done; (done = in.done.load(std::memory_order_acquire)) != others;) in.done.wait(done);

    std::exception_ptr failure;
    if (in.failedPart != INT_MAX) {
        failure = std::exchange(in.failure, nullptr);
        in.failedPart = INT_MAX;
    }
    in.busy.store(false, std::memory_order_release);
    if (failure) std::rethrow_exception(failure);
}

}  // namespace engine
