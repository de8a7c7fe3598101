/*
 * Estimates how far the server's clock is ahead. Add turns each answered ping into a target, and
 * Advance moves the offset towards it and says when the next ping is due.
 */
#include "engine/net/connections/ServerClock.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace engine::net {

namespace {

constexpr size_t Samples = 24;
constexpr double FirstPingInterval = 0.05;
// A smaller error is mended by letting the clock run this much faster or slower, so that it never steps back.
constexpr double LargestSlewedError = 0.1, SlewRate = 0.1;

}  // namespace

void ServerClock::Add(double sent, double serverTime, double received) {
    // Written with a negation so that NaN is refused, too.
    if (!(sent <= received) || !std::isfinite(sent + serverTime)) return;
    // Takes the answer as made halfway: sent at 10, received at 10.2 and stamped 100, it gives an
    // offset of 89.9.
    samples_.push_back({received - sent, serverTime - (sent + received) / 2});
    if (samples_.size() > Samples) samples_.pop_front();

    std::vector<Sample> best(samples_.begin(), samples_.end());
    std::ranges::sort(best, {}, &Sample::RoundTrip);
    roundTrip_ = best[best.size() / 2].RoundTrip;
    // Only the faster half counts, as a slow trip can hide a larger error.
    best.resize((best.size() + 1) / 2);
    std::ranges::sort(best, {}, &Sample::Offset);
    target_ = best[best.size() / 2].Offset;
    if (samples_.size() == 1 || std::abs(target_ - offset_) > LargestSlewedError) offset_ = target_;
}

bool ServerClock::Advance(double now) {
    const double most = (now - std::exchange(now_, now)) * SlewRate;
    offset_ += std::clamp(target_ - offset_, -most, most);
    // Pings wait for the first sample, then come quickly until 24 are gathered.
    if (samples_.empty() || now - lastPing_ < (samples_.size() < Samples ? FirstPingInterval : pingInterval_)) return false;
    lastPing_ = now;
    return true;
}

}  // namespace engine::net
