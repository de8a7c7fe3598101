#pragma once

#include <chrono>

namespace city {

// Accompanies a run: can show on a terminal how far it is, and takes the first Ctrl-C as a request to end
// early. A second one ends the process.
class LongRun {
public:
    explicit LongRun(int seconds);  // of the city's time
    ~LongRun();
    LongRun(const LongRun&) = delete;

    void Show(int secondsDone, int cars);
    void Hide();
    bool IsInterrupted() const;
    int ExitCode() const { return IsInterrupted() ? 130 : 0; }  // as shells report Ctrl-C

private:
    using Time = std::chrono::steady_clock;
    const int seconds_;
    const bool hasTerminal_;
    const Time::time_point start_ = Time::now();
    Time::time_point shown_ = start_;
};

}  // namespace city
