/*
 * Rewrites a single line on standard error at most twice a second, and only if that is a terminal,
 * then wipes it when the object goes.
 */
#include "engine/play/loop/ProgressLine.h"

#include <fmt/core.h>
#include <unistd.h>

namespace engine {

namespace {

constexpr const char* WipeLine = "\r\x1b[K";

}  // namespace

ProgressLine::ProgressLine(int seconds) : seconds_(seconds), hasTerminal_(isatty(STDERR_FILENO)) {}

ProgressLine::~ProgressLine() {
    if (shown_ != start_) fmt::print(stderr, "{}", WipeLine);
}

bool ProgressLine::IsDue() const { return hasTerminal_ && Time::now() - shown_ >= std::chrono::milliseconds(500); }

void ProgressLine::Show(double secondsDone, std::string_view more) {
    shown_ = Time::now();
    // Assumes that the pace so far holds: 20 of 60 s done in 10 s leave 10 * 40 / 20 = 20 s.
    const double left = std::chrono::duration<double>(shown_ - start_).count() * (seconds_ - secondsDone) / secondsDone;
    fmt::print(stderr, "{}{:.0f} of {} s{}; about {:.0f} s to go", WipeLine, secondsDone, seconds_, more, left);
}

}  // namespace engine
