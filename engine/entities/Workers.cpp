#include "engine/entities/Workers.h"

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

// The parts of a loop, and how many of them were taken, in one word: who takes one knows whether it exists.
constexpr uint64_t Offer(int parts) { return static_cast<uint64_t>(parts) << 32; }
constexpr int PartOf(uint64_t offer) {
    const uint32_t taken = static_cast<uint32_t>(offer);
    return taken < offer >> 32 ? static_cast<int>(taken) : -1;
}

}  // namespace

struct Workers::Inside {
    alignas(64) std::atomic<uint64_t> offer{0};
    Call call = nullptr;  // these two change only while every part is done
    const void* work = nullptr;

    alignas(64) std::atomic<int> done{0};
    alignas(64) std::atomic<int> asleep{0};
    std::atomic<uint32_t> alarm{0};
    std::atomic<bool> busy{false};
    std::atomic<bool> closing{false};
    bool used = false;

    std::atomic<int> failedPart{INT_MAX};
    std::exception_ptr failure;  // of failedPart
    std::atomic_flag failureLock;

    std::vector<std::thread> threads;

    bool HasWork() const { return PartOf(offer.load(std::memory_order_seq_cst)) >= 0; }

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
    int TakeParts() {
        int mine = 0;
        while (HasWork()) {
            const int part = PartOf(offer.fetch_add(1, std::memory_order_acq_rel));
            if (part < 0) break;
            Do(call, work, part);
            ++mine;
        }
        return mine;
    }

    void ThreadMain() {
        const auto called = [this] { return HasWork() || closing.load(std::memory_order_relaxed); };
        while (!closing) {
            if (StayUp(called)) {
                if (const int mine = TakeParts()) {
                    done.fetch_add(mine, std::memory_order_acq_rel);
                    done.notify_one();
                }
                continue;
            }
            // Whoever offers work looks at `asleep` after that; whoever goes to sleep looks for work after this.
            asleep.fetch_add(1, std::memory_order_seq_cst);
            const uint32_t heard = alarm.load(std::memory_order_seq_cst);
            if (!called()) alarm.wait(heard);
            asleep.fetch_sub(1, std::memory_order_seq_cst);
        }
    }

    void Ring() {
        if (asleep.load(std::memory_order_seq_cst) == 0) return;
        alarm.fetch_add(1, std::memory_order_seq_cst);
        alarm.notify_all();
    }

    void Start(int count) {
        closing = false;
        for (int i = 1; i < count; ++i) threads.emplace_back([this] { ThreadMain(); });
    }
    void Stop() {
        closing = true;
        Ring();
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
    inside_->Ring();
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
    in.offer.store(Offer(parts), std::memory_order_seq_cst);
    in.Ring();
    const int others = parts - in.TakeParts();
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
