#include "tests/tour/Tour.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace tour {

namespace {

// Runs between fork and exec, where nothing may allocate.
[[noreturn]] void BecomeProgram(char* const* words, const char* folder, int input, int log, pid_t parent) {
    ::setsid();  // Ctrl-C is for the test, which ends the others
    for (const int signal : {SIGINT, SIGTERM}) ::signal(signal, SIG_DFL);
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (::getppid() != parent || ::chdir(folder) != 0) ::_exit(1);
    ::dup2(input, STDIN_FILENO);
    ::dup2(log, STDOUT_FILENO);
    ::dup2(log, STDERR_FILENO);
    ::close_range(3, ~0u, 0);
    ::execv(words[0], words);
    ::_exit(127);
}

}  // namespace

std::string TextOf(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator(file), {}};
}

Program::Program(const std::string& folder, std::string name, const std::vector<std::string>& arguments)
    : Name(std::move(name)), Folder(folder + "/" + Name), LogFile(Folder + ".log") {
    std::filesystem::create_directories(Folder);
    if (const std::string content = Folder + "/content"; !std::filesystem::exists(content))
        std::filesystem::create_directory_symlink("../content", content);

    const std::string city = std::filesystem::read_symlink("/proc/self/exe").replace_filename("city");
    std::vector<char*> words{const_cast<char*>(city.c_str())};
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    int ends[2];
    const int log = ::open(LogFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0644);
    if (log < 0 || ::pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error(LogFile + " cannot be written");
    const pid_t parent = ::getpid();
    id_ = ::fork();
    if (id_ == 0) BecomeProgram(words.data(), Folder.c_str(), ends[0], log, parent);
    ::close(ends[0]);
    ::close(log);
    lines_ = ends[1];
}

Program::~Program() {
    ::close(lines_);
    if (!IsRunning()) return;
    Signal(SIGKILL);
    ::waitpid(id_, nullptr, 0);
}

bool Program::IsRunning() {
    int status = 0;
    if (id_ > 0 && ::waitpid(id_, &status, WNOHANG) != 0) {
        id_ = -1;
        exitCode_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    return id_ > 0;
}

void Program::Signal(int signal) {
    if (IsRunning()) ::kill(id_, signal);
}

std::string Program::Log() const { return TextOf(LogFile); }

// When the program has just ended, its log tells why.
void Program::Send(std::string_view lines) const {
    const std::string whole = fmt::format("{}\n", lines);
    [[maybe_unused]] const ssize_t count = ::write(lines_, whole.data(), whole.size());
}

bool Program::HasTakenAll() const {
    int waiting = 0;
    return ::ioctl(lines_, FIONREAD, &waiting) == 0 && waiting == 0;
}

}  // namespace tour
