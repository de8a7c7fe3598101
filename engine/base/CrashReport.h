#pragma once

#include <cstddef>
#include <string_view>

namespace engine {

// From now on a crash of this process, on whichever thread, tells in the log which signal it was, the peer, the running
// system and the stack. Then the process ends as the signal would have it. A signal that somebody handles already, such as a
// sanitizer, stays theirs. `process` tells apart who shares a log, and must stay valid. Call it on the main thread.
void ReportCrashes(std::string_view process);

// Room for the report when a thread's own stack has overflowed. It belongs into the outermost function of each thread; the
// main thread's comes with ReportCrashes.
class CrashStack {
public:
    CrashStack();
    ~CrashStack();
    CrashStack(const CrashStack&) = delete;

private:
    alignas(16) std::byte memory_[64 * 1024];
    bool isUsed_ = false;
};

// What the main thread runs while this lives, for the report: a system, a component, a frame point's work. They nest.
class CrashNote {
public:
    explicit CrashNote(std::string_view system);
    ~CrashNote();
    CrashNote(const CrashNote&) = delete;

    std::string_view System() const { return system_; }

private:
    std::string_view system_;
    const CrashNote* outer_;
};

}  // namespace engine
