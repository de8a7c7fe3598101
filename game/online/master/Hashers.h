#pragma once

#include "game/Game.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace game {

// Threads for password hashes, which take 50 ms each, so that nobody else waits for them.
class Hashers {
public:
    using Result = std::function<void()>;

    explicit Hashers(int threads);  // with none, the work is done inside `Add`
    ~Hashers();

    void Add(std::function<Result()> work);
    void RunResults();  // on the caller's thread, in the order in which the work was done

private:
    void Work();

    std::mutex mutex_;
    std::condition_variable news_;
    bool isEnding_ = false;
    std::deque<std::function<Result()>> due_;
    std::vector<Result> results_;
    std::vector<std::thread> threads_;
};

}  // namespace game
