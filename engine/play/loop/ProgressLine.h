#pragma once

#include <chrono>
#include <string_view>

namespace engine {

// Shows on a terminal how far a long run is.
class ProgressLine {
public:
    explicit ProgressLine(int seconds);  // of the game's time
    ~ProgressLine();
    ProgressLine(const ProgressLine&) = delete;

    bool IsDue() const;
    void Show(double secondsDone, std::string_view more);

private:
    using Time = std::chrono::steady_clock;
    const int seconds_;
    const bool hasTerminal_;
    const Time::time_point start_ = Time::now();
    Time::time_point shown_ = start_;
};

}  // namespace engine
