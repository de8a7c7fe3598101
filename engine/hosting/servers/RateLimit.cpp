/*
 * Allows each sender so many tries within a sliding span of seconds, under one lock. With 3 tries
 * in 60 seconds, made at 0, 10 and 20, one at 30 is refused and not counted, and one at 60 goes
 * through.
 */
#include "engine/hosting/RateLimit.h"

#include <cmath>

namespace engine {

bool RateLimit::Take(const std::string& who, double now) {
    const std::lock_guard lock(mutex_);
    // May erase this sender's entry, so it runs before the reference to it is taken.
    ForgetQuietSenders(now);
    std::deque<double>& tries = tries_[who];
    while (!tries.empty() && !IsRecent(tries.front(), now)) tries.pop_front();
    if (std::ssize(tries) >= rate_.Tries) return false;
    tries.push_back(now);
    return true;
}

void RateLimit::GiveBack(const std::string& who) {
    const std::lock_guard lock(mutex_);
    if (const auto found = tries_.find(who); found != tries_.end() && !found->second.empty()) found->second.pop_back();
}

// A clock that was set back by a day must not lock anybody out for that day.
bool RateLimit::IsRecent(double time, double now) const { return std::abs(now - time) < rate_.Seconds; }

void RateLimit::ForgetQuietSenders(double now) {
    if (IsRecent(lastSweep_, now)) return;
    lastSweep_ = now;
    std::erase_if(tries_, [&](const auto& sender) { return sender.second.empty() || !IsRecent(sender.second.back(), now); });
}

}  // namespace engine
