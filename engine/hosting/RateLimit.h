#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <string>

namespace engine {

struct Rate {
    int Tries = 0;
    double Seconds = 0;
};

// A sliding window: so many tries in so much time, for each address or sender. Any thread may ask. Times are seconds on
// whatever clock the caller keeps.
class RateLimit {
public:
    explicit RateLimit(Rate rate) : rate_(rate) {}

    bool Take(const std::string& who, double now);  // false, and nothing is counted, when the tries are used up
    // Where only wrong tries count, take one first and give it back if it was right: tries at once then cannot slip by.
    void GiveBack(const std::string& who);

private:
    bool IsRecent(double time, double now) const;
    void ForgetQuietSenders(double now);

    const Rate rate_;
    std::mutex mutex_;
    std::map<std::string, std::deque<double>> tries_;
    double lastSweep_ = 0;
};

}  // namespace engine
