#include "engine/play/loop/EndSignals.h"

#include <atomic>
#include <chrono>
#include <csignal>

namespace engine {

namespace {

using Time = std::chrono::steady_clock;

std::atomic<int> noted = 0;
std::atomic<Time::time_point> lastNoted;
static_assert(decltype(lastNoted)::is_always_lock_free);

void Note(int signal) {
    const Time::duration since = Time::now() - lastNoted.load();
    if (noted && since > std::chrono::seconds(1)) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    // Tools send one signal twice, to the process and to its group.
    if (noted || since < std::chrono::milliseconds(100)) return;
    lastNoted = Time::now();
    noted = signal;
}

// SIGHUP comes when the terminal closes. Whoever runs a server by nohup has it ignored.
void HandleAll(void (*handler)(int)) {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (std::signal(signal, handler) == SIG_IGN && signal == SIGHUP) std::signal(signal, SIG_IGN);
}

}  // namespace

EndSignals::EndSignals() { HandleAll(Note); }

EndSignals::~EndSignals() { HandleAll(SIG_DFL); }

std::optional<int> EndSignals::Take() {
    const int signal = noted.exchange(0);
    return signal ? std::optional(signal) : std::nullopt;
}

}  // namespace engine
