#pragma once

#include <algorithm>

namespace engine::net {

// A token bucket that holds one second's worth. After a long frame it grants what that frame has earned on top, since all
// that was sent meanwhile arrives at once.
class Budget {
public:
    explicit Budget(double perSecond) : rate_(perSecond), left_(perSecond) {}

    void Refill(double seconds) { left_ = std::min(left_, rate_) + rate_ * seconds; }
    bool Spend(double amount) { return (left_ -= amount) >= 0; }

private:
    double rate_, left_;
};

}  // namespace engine::net
