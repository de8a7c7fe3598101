#include "engine/base/CrashReport.h"

#include "engine/base/Peer.h"

#include <execinfo.h>
#include <fmt/format.h>
#include <link.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <span>

// All that runs after a crash allocates nothing and takes no lock of ours: either may be what is broken.
namespace engine {

namespace {

constexpr int Signals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
constexpr int MostCalls = 64;
constexpr unsigned Patience = 30;  // seconds, for each step of a report: a busy machine takes long to find lines

std::string_view processName;
std::atomic<const CrashNote*> innermostNote = nullptr;

void WriteHead(int signal) {
    const CrashNote* note = innermostNote;
    char text[512];
    const auto written = fmt::format_to_n(text, sizeof text, "\nerror: {}: {}. Peer: {}. System: {}. The stack:\n", processName,
                                          ::sigdescr_np(signal), Peer::Current().Name(), note ? note->System() : "none");
    [[maybe_unused]] const ssize_t sent = ::write(STDERR_FILENO, text, std::min(written.size, sizeof text));
}

const link_map* ModuleOf(const void* address) {
    Dl_info info;
    void* module = nullptr;
    return ::dladdr1(address, &info, &module, RTLD_DL_LINKMAP) ? static_cast<const link_map*>(module) : nullptr;
}

// The tool that knows names and lines comes with the compiler. False without it.
bool WriteLines(const link_map& module, std::span<void* const> calls, pid_t crashed) {
    char program[32], addresses[MostCalls][20];
    *fmt::format_to(program, "/proc/{}/exe", crashed) = '\0';  // the file itself may have been built anew
    const char* words[MostCalls + 5] = {"addr2line", "-Cfips", "-e", *module.l_name ? module.l_name : program};
    for (size_t i = 0; i < calls.size(); ++i) {
        *fmt::format_to(addresses[i], "{:#x}", reinterpret_cast<uintptr_t>(calls[i]) - module.l_addr) = '\0';
        words[4 + i] = addresses[i];
    }
    const pid_t tool = ::_Fork();
    if (tool == 0) {
        ::alarm(Patience);
        ::dup2(STDERR_FILENO, STDOUT_FILENO);
        ::execv("/usr/bin/addr2line", const_cast<char* const*>(words));
        ::_exit(127);
    }
    int status = 0;
    return tool > 0 && ::waitpid(tool, &status, 0) == tool && status == 0;
}

// The innermost call first.
void WriteStack(const greg_t* registers, pid_t crashed) {
    void* calls[MostCalls];
    void** const end = calls + ::backtrace(calls, MostCalls);
    void** first = std::find(calls, end, reinterpret_cast<void*>(registers[REG_RIP]));  // those before it are the report's own
    // A return address may belong to the next line already.
    for (void** call = std::min(first + 1, end); call < end; ++call) *call = static_cast<std::byte*>(*call) - 1;
    // After a call to nowhere the trace is empty, but the caller lies on top of the stack.
    if (first == end) *--first = *reinterpret_cast<std::byte**>(registers[REG_RSP]) - 1;

    for (void** next; first != end; first = next) {
        const link_map* module = ModuleOf(*first);
        next = std::find_if(first, end, [&](void* call) { return ModuleOf(call) != module; });
        if (!module || !WriteLines(*module, {first, next}, crashed))
            ::backtrace_symbols_fd(first, static_cast<int>(next - first), STDERR_FILENO);
    }
}

// Another process looks through a copy of the memory, so whatever it meets there, this one ends.
void OnCrash(int signal, siginfo_t*, void* context) {
    static std::atomic_flag isReported;
    while (isReported.test_and_set()) ::pause();  // another thread's report ends the process

    WriteHead(signal);
    const pid_t crashed = ::getpid(), writer = ::_Fork();
    if (writer == 0) {
        sigset_t none;
        ::sigemptyset(&none);
        ::sigprocmask(SIG_SETMASK, &none, nullptr);
        for (const int each : Signals) ::signal(each, SIG_DFL);
        ::alarm(Patience);
        WriteStack(static_cast<const ucontext_t*>(context)->uc_mcontext.gregs, crashed);
        ::_exit(0);
    }
    if (writer > 0) ::waitpid(writer, nullptr, 0);
    ::signal(signal, SIG_DFL);
    ::raise(signal);  // comes when this function returns
}

}  // namespace

void ReportCrashes(std::string_view process) {
    static CrashStack mainThread;
    processName = process;
    Peer::Current();  // the first peer and the tracer's library allocate when they are first used
    void* call = nullptr;
    ::backtrace(&call, 1);

    struct sigaction action {};
    action.sa_sigaction = OnCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    ::sigfillset(&action.sa_mask);
    for (const int signal : Signals) {
        struct sigaction before {};
        if (::sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL) ::sigaction(signal, &action, nullptr);
    }
}

CrashStack::CrashStack() {
    stack_t before;
    ::sigaltstack(nullptr, &before);
    if (!(before.ss_flags & SS_DISABLE)) return;  // a sanitizer brings its own
    const stack_t own{.ss_sp = memory_, .ss_flags = 0, .ss_size = sizeof memory_};
    isUsed_ = ::sigaltstack(&own, nullptr) == 0;
}

CrashStack::~CrashStack() {
    const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    if (isUsed_) ::sigaltstack(&none, nullptr);
}

CrashNote::CrashNote(std::string_view system) : system_(system), outer_(innermostNote.load(std::memory_order_relaxed)) {
    innermostNote.store(this, std::memory_order_release);
}

CrashNote::~CrashNote() { innermostNote.store(outer_, std::memory_order_release); }

}  // namespace engine
