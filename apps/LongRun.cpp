/*
 * Shows the progress of a long run on standard error and turns the first Ctrl-C into a flag that
 * the caller has to ask for.
 */
#include "LongRun.h"

#include <fmt/core.h>
#include <unistd.h>

#include <csignal>

namespace city {

namespace {

constexpr const char* WipeLine = "\r\x1b[K";

volatile std::sig_atomic_t isInterrupted = false;

void OnInterrupt(int) {
    isInterrupted = true;
    // Back to the default at once, so that a second Ctrl-C ends the process.
    std::signal(SIGINT, SIG_DFL);
}

}  // namespace

LongRun::LongRun(int seconds) : seconds_(seconds), hasTerminal_(isatty(STDERR_FILENO)) { std::signal(SIGINT, OnInterrupt); }

LongRun::~LongRun() { std::signal(SIGINT, SIG_DFL); }

void LongRun::Show(int secondsDone, int cars) {
    if (!hasTerminal_ || secondsDone == 0 || Time::now() - shown_ < std::chrono::milliseconds(500)) return;
    shown_ = Time::now();
    // Assumes the same pace: 30 of 120 s done in 10 s leave 10 * 90 / 30 = 30 s.
    const double left = std::chrono::duration<double>(shown_ - start_).count() * (seconds_ - secondsDone) / secondsDone;
    fmt::print(stderr, "{}{} of {} s, {} cars; about {:.0f} s to go", WipeLine, secondsDone, seconds_, cars, left);
}

void LongRun::Hide() {
    if (shown_ != start_) fmt::print(stderr, "{}", WipeLine);
}

bool LongRun::IsInterrupted() const { return isInterrupted; }

}  // namespace city
