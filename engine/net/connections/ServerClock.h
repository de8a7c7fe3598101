#pragma once

#include <deque>

namespace engine::net {

// How far the server's clock is ahead of a client's, by Cristian's algorithm. Of the recent pings only the faster half counts,
// and of those the median: so a long frame or a late packet changes nothing. Times are seconds.
class ServerClock {
public:
    explicit ServerClock(double pingInterval = 0.5) : pingInterval_(pingInterval) {}

    void Add(double sent, double serverTime, double received);
    bool Advance(double now);  // true when a ping is due

    double Offset() const { return offset_; }
    double RoundTrip() const { return roundTrip_; }

private:
    struct Sample {
        double RoundTrip, Offset;
    };
    std::deque<Sample> samples_;
    double pingInterval_;  // once the clock is set; before that it asks more often
    double offset_ = 0, target_ = 0, roundTrip_ = 0;
    double now_ = 0, lastPing_ = 0;
};

}  // namespace engine::net
