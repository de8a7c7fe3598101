#pragma once

#include <algorithm>

namespace engine::net {

// A token bucket that holds one second's worth, unless more is said. After a long frame it grants what that frame has earned on
// top, since all that was sent meanwhile arrives at once.
class Budget {
public:
    explicit Budget(double perSecond) : Budget(perSecond, /*most=*/perSecond) {}
    Budget(double perSecond, double most) : rate_(perSecond), most_(most), left_(most) {}

    void Refill(double seconds) { left_ = std::min(left_, most_) + rate_ * seconds; }
    bool Spend(double amount) { return (left_ -= amount) >= 0; }
    bool IsFull() const { return left_ >= most_; }

private:
    double rate_, most_, left_;
};

}  // namespace engine::net
