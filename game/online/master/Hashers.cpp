/*
 * Runs slow work on threads of its own and hands the outcome back to the thread that calls
 * RunResults. Add queues a function, Work runs it unlocked, and the function it returns waits in
 * results_ until RunResults calls it.
 */
#include "game/online/master/Hashers.h"

#include "engine/base/CrashReport.h"

namespace game {

Hashers::Hashers(int threads) {
    while (std::ssize(threads_) < threads) threads_.emplace_back([this] { Work(); });
}

Hashers::~Hashers() {
    {
        const std::lock_guard lock(mutex_);
        isEnding_ = true;
    }
    news_.notify_all();
    // A thread finishes the work it has begun before it ends, while work still in due_ is dropped.
    for (std::thread& thread : threads_) thread.join();
}

void Hashers::Add(std::function<Result()> work) {
    // Without threads nobody shares the queues, so no lock is needed. The result still waits for
    // RunResults.
    if (threads_.empty()) return results_.push_back(work());
    const std::lock_guard lock(mutex_);
    due_.push_back(std::move(work));
    news_.notify_one();
}

void Hashers::Work() {
    engine::CrashStack crashStack;
    std::unique_lock lock(mutex_);
    while (true) {
        news_.wait(lock, [this] { return isEnding_ || !due_.empty(); });
        if (isEnding_) return;
        const std::function<Result()> work = std::move(due_.front());
        due_.pop_front();
        // Held during the work, the lock would stop the other threads and whoever calls Add.
        lock.unlock();
        Result result = work();
        lock.lock();
        results_.push_back(std::move(result));
    }
}

void Hashers::RunResults() {
    std::vector<Result> results;
    {
        const std::lock_guard lock(mutex_);
        // Results run after the lock is released, so they may call Add themselves.
        results.swap(results_);
    }
    for (const Result& result : results) result();
}

}  // namespace game
