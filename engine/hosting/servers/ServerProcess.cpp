// Both ends of a server's life: the command that runs it, and the process that started it.
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"
#include "engine/hosting/servers/Visits.h"
#include "engine/storage/DataFiles.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <system_error>
#include <thread>

namespace engine {

namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;

// A machine that shuts down signals all processes at once, and the front end still has to save.
constexpr std::chrono::seconds Patience = 5s;
constexpr std::string_view BeforeAddress = " listens on ", BeforeKey = " key ", Stays = "others use it\n";

void Print(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    // Output to a pipe is held back until its buffer is full, so without the flush the waiting
    // starter would see nothing.
    std::fflush(stdout);
}

// Polite ends, and what `Invite` sends.
sigset_t HeardSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGUSR1, SIGUSR2}) sigaddset(&signals, signal);
    return signals;
}

// Runs between fork and exec, where nothing may allocate.
[[noreturn]] void BecomeServer(char* const* words, int output, pid_t parent) {
    ::setsid();                  // Ctrl-C is for the front end, which still has to save
    ::signal(SIGTERM, SIG_DFL);  // the front end's handler would swallow a signal that comes before the exec
    ::prctl(PR_SET_PDEATHSIG, SIGTERM);
    // A parent that died before the prctl sends no signal any more; the changed parent id is the
    // only trace of it.
    if (::getppid() != parent) ::_exit(1);
    ::dup2(::open("/dev/null", O_RDONLY), STDIN_FILENO);
    ::dup2(output, STDOUT_FILENO);
    ::close_range(3, ~0u, 0);
    ::execv(words[0], words);
    ::_exit(127);
}

// The process that this one is to end with, if there is one.
std::optional<pid_t> FrontEnd() {
    // BecomeServer sets this signal and it outlasts the exec. Where nobody has set it, the value
    // stays 0 and there is no front end.
    int signal = 0;
    ::prctl(PR_GET_PDEATHSIG, &signal);
    return signal ? std::optional(::getppid()) : std::nullopt;
}

// The word that follows a mark, or nothing.
std::string WordAfter(std::string_view text, std::string_view mark) {
    const size_t at = text.find(mark);
    if (at == std::string_view::npos) return {};
    text.remove_prefix(at + mark.size());
    return std::string(text.substr(0, text.find_first_of(" \n")));
}

std::string ReadDataFolder(Options& options, std::string_view command) {
    if (options.Flag("--in-memory")) {
        options.Refuse({"--data"}, "beside --in-memory");
        return {};
    }
    const std::string home = DataFiles::FolderOfUser();
    if (home.empty() && !options.Has("--data")) throw UsageError("This user has no home folder. Name a folder with --data");
    return options.Text("--data", fmt::format("{}/servers/{}", home, command));
}

}  // namespace

ServerOptions ServerOptions::Read(Options& options, std::string_view command, int usualPort, const std::string& usualHost) {
    const ServerOptions server{.Port = options.Number("--port", usualPort, 0, 65535),
                               .Host = options.Text("--listen", usualHost),
                               .DataFolder = ReadDataFolder(options, command),
                               .IsLocal = options.Flag("--local"),
                               .MostOfOneAddress = options.MaybeNumber("--connections", 1, 1'000'000)};
    Peer::Current().SetDataFolder(server.DataFolder);
    return server;
}

std::optional<std::string> LocalServers::KeyIn(const std::string& folder) { return Secrets::KeyFile("friends.key", folder); }

std::string ServerOptions::ReadKey(const std::string& usualFile) const {
    const bool isShared = IsLocal && !DataFolder.empty();
    // Local servers usually have their folders side by side, so they share the key in the folder
    // above: for /d/servers/chat it is looked for in /d/servers.
    const std::optional<std::string> key =
        isShared ? LocalServers::KeyIn(std::filesystem::path(DataFolder).parent_path()) : Secrets::KeyFile(usualFile);
    if (!key) throw std::runtime_error("The server can't keep its key");
    return *key;
}

void AnnounceServer(std::string_view command, std::string_view address, std::string_view key) {
    Print(fmt::format("{}{}{}{}{}\n", command, BeforeAddress, address, key.empty() ? "" : BeforeKey, key));
}

// The terminal belongs to somebody who has left the game.
static void LogToFile() {
    const std::string &folder = Peer::Current().DataFolder(), file = folder.empty() ? "/dev/null" : folder + "/log.txt";
    const int log = ::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (log < 0) return;
    ::dup2(log, STDERR_FILENO);
    ::close(log);
}

ServerEnd::ServerEnd(int port) : frontEnd_(FrontEnd()) {
    // TakeSignals can only collect signals that are blocked. Threads inherit the mask, so this
    // object has to be made before others start, or one of them could take the signal and end the
    // process.
    const sigset_t signals = HeardSignals();
    ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    ::signal(SIGPIPE, SIG_IGN);  // it may outlive whoever reads what it prints
    // Port 0 lets the system choose, so the visitors wait until Announce knows the number.
    if (frontEnd_ && port != 0) visitors_ = std::make_unique<Visitors>(port);
}

ServerEnd::~ServerEnd() = default;

void ServerEnd::Announce(std::string_view command, std::string_view address, std::string_view key) {
    // Its front end has let it take any port.
    if (const std::optional<Url> taken = Url::Parse(address); frontEnd_ && !visitors_ && taken)
        visitors_ = std::make_unique<Visitors>(taken->Port);
    // Opened before the address is printed, because the starter goes on as soon as it has read
    // that line.
    if (visitors_) visitors_->Open();
    AnnounceServer(command, address, key);
}

void ServerEnd::Wait() {
    while (!HasCome()) std::this_thread::sleep_for(20ms);
}

// Once true, it stays true. The server ends when its front end has gone and no visitor is left, or
// when the deadline set by TakeSignals has passed, visitors or not.
bool ServerEnd::HasCome() {
    if (hasCome_) return true;
    // The state before this call, so that the change of log and the message to the starter happen
    // once, when the front end has just gone and others remain.
    const bool wasFrontEndGone = isFrontEndGone_;
    TakeSignals();
    const bool isUsed = visitors_ && visitors_->AreThere();
    hasCome_ = (isFrontEndGone_ && !isUsed) || (endsAt_ && Time::now() >= *endsAt_);
    if (hasCome_) visitors_.reset();  // who comes now starts the next one
    if (hasCome_ || wasFrontEndGone || !isFrontEndGone_) return hasCome_;
    LogToFile();
    Log::Information("The game that started this server has ended. It stays until the others have, too");
    Print(Stays);
    return hasCome_;
}

void ServerEnd::TakeSignals() {
    const sigset_t signals = HeardSignals();
    // A wait of zero takes the signals that are pending and returns.
    const timespec now{};
    siginfo_t signal;
    while (::sigtimedwait(&signals, &signal, &now) > 0) {
        if (signal.si_signo == SIGUSR1 || signal.si_signo == SIGUSR2) invitation_ = signal.si_signo == SIGUSR1;
        else if (signal.si_pid == frontEnd_) isFrontEndGone_ = true;
        else endsAt_ = endsAt_ || !frontEnd_ ? Time::now() : Time::now() + Patience;
    }
}

ServerProcess::ServerProcess(const std::string& program, const std::vector<std::string>& arguments, Start start) {
    std::vector<char*> words{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    // The list is complete before the fork, since the child must not allocate; execv needs the
    // null at its end.
    words.push_back(nullptr);

    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw std::system_error(errno, std::generic_category(), "A server cannot be started");
    const pid_t parent = ::getpid();
    id_ = ::fork();
    if (id_ == 0) BecomeServer(words.data(), ends[1], parent);
    ::close(ends[1]);
    output_ = ends[0];
    const Time::time_point until = Time::now() + 20s;
    while (start == Start::IsAwaited && !HasAnnounced()) {
        if (Hear(100ms) && Time::now() < until) continue;
        // The destructor does not run for a constructor that throws, so the child and the pipe are
        // dealt with here.
        End(SIGKILL);
        throw std::runtime_error(fmt::format("The server \"{}\" has not started", arguments.at(0)));
    }
}

ServerProcess::~ServerProcess() { End(SIGTERM); }

std::string ServerProcess::Address() const { return WordAfter(said_, BeforeAddress); }
std::string ServerProcess::Key() const { return WordAfter(said_, BeforeKey); }

bool ServerProcess::HasAnnounced() {
    Hear(0ms);
    // Without the mark the inner find gives npos, and so does the outer one: a line before the
    // announcement does not count.
    return said_.find('\n', said_.find(BeforeAddress)) != std::string::npos;
}

// Takes in what the server prints. False once it has closed its output.
bool ServerProcess::Hear(std::chrono::milliseconds patience) {
    pollfd wish{.fd = output_, .events = POLLIN};
    // Silence counts as true, and so does an output_ that End has closed, as poll passes over -1.
    if (::poll(&wish, 1, static_cast<int>(patience.count())) <= 0) return true;
    char letters[256];
    const ssize_t count = ::read(output_, letters, sizeof letters);
    if (count > 0) said_.append(letters, count);
    return count > 0;
}

bool ServerProcess::IsRunning() {
    // Collects a server that has ended and forgets its id, which the system may give to another
    // process. Each kill comes after this test, because an id of -1 would signal every process
    // within reach.
    if (id_ > 0 && ::waitpid(id_, nullptr, WNOHANG) != 0) id_ = -1;
    return id_ > 0;
}

void ServerProcess::Invite(bool doesInvite) {
    if (IsRunning()) ::kill(id_, doesInvite ? SIGUSR1 : SIGUSR2);
}

void ServerProcess::AskToEnd() {
    if (IsRunning()) ::kill(id_, SIGTERM);
}

void ServerProcess::Kill() { End(SIGKILL); }

void ServerProcess::End(int signal) {
    if (IsRunning()) ::kill(id_, signal);
    for (const Time::time_point until = Time::now() + 10s; IsRunning(); std::this_thread::sleep_for(1ms)) {
        // Emptying the pipe keeps the server from blocking on it while it prints its last lines.
        Hear(0ms);
        // The server lives on for other games, so it is not waited for.
        if (said_.ends_with(Stays)) break;
        if (Time::now() > until) ::kill(id_, SIGKILL);
    }
    // End may run twice, as after Kill and then in the destructor; the exchange makes sure that
    // the pipe is closed once.
    if (output_ >= 0) ::close(std::exchange(output_, -1));
}

}  // namespace engine
