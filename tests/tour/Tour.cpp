#include "tests/tour/Tour.h"

#include <fmt/format.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

namespace tour {

namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;

constexpr double Patience = 300;  // seconds, for what happens at once unless the machine is busy

std::string FolderOfThisStop() {
    const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename("tour") / name;
}

// The last error, or else the last line.
std::string ShortOf(const std::string& log) {
    const size_t error = log.rfind("error: "), end = log.find_last_not_of('\n');
    if (error != std::string::npos) return log.substr(error, 1500);
    return end == std::string::npos ? "It is empty." : log.substr(log.rfind('\n', end) + 1);
}

[[noreturn]] void Fail(std::string_view seam, const Program& program, std::string_view what) {
    throw std::runtime_error(
        fmt::format("{}: {} {}. See {}:\n{}", seam, program.Name, what, program.LogFile, ShortOf(program.Log())));
}

bool WaitFor(double seconds, const std::function<bool()>& isSo) {
    const auto until = Time::now() + std::chrono::duration<double>(seconds);
    while (!isSo()) {
        if (Time::now() > until) return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}

}  // namespace

std::string SignUp(std::string_view name) {
    return fmt::format(R"(
        type "Name" "{0}"
        type "Mail" "{0}@example.org"
        type "Password" "secret1"
        click "Sign up"
        see "Server Count: ")",
                       name);
}

std::string PortOf(std::string_view address) {
    const size_t begin = address.find(':') + 1;
    return std::string(address.substr(begin, address.find('/') - begin));
}

Tour::Tour() : folder_(FolderOfThisStop()) {
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);
    ::signal(SIGPIPE, SIG_IGN);
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directories(folder_);
    std::filesystem::copy("content", folder_ + "/content", std::filesystem::copy_options::recursive);
}

Tour::~Tour() {
    for (Program& program : programs_) program.Signal(SIGTERM);
    WaitFor(10, [&] { return std::ranges::none_of(programs_, &Program::IsRunning); });
    programs_.clear();
    // Servers that a game had started for itself come to this process when that game was killed.
    EXPECT_TRUE(WaitFor(Patience, [] { return ::waitpid(-1, nullptr, WNOHANG) < 0; })) << "a program is still there";
    if (!HasFailure() || isInterrupted_) std::filesystem::remove_all(folder_);
}

void Tour::Change(const std::string& file, const std::string& from, const std::string& to) const {
    const std::string path = folder_ + "/content/" + file;
    std::string text = TextOf(path);
    if (text.find(from) == std::string::npos) throw std::runtime_error(fmt::format("{} no longer says \"{}\"", file, from));
    for (size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    std::ofstream(path) << text;
}

Program& Tour::Start(const std::string& name, const std::vector<std::string>& arguments) {
    return programs_.emplace_back(folder_, name, arguments);
}

std::string Tour::Serve(const std::string& name, std::vector<std::string> arguments, std::string_view mark,
                        const std::string& port) {
    arguments.insert(arguments.end(), {"--listen", "127.0.0.1", "--port", port, "--data", folder_ + "/" + name});
    Program& server = Start(name, arguments);
    return ExpectLog("servers start", server, mark);
}

Program& Tour::Play(const std::string& name, std::vector<std::string> arguments) {
    if (arguments.empty() || arguments.front().starts_with("--"))
        arguments.emplace_back("--real-time");  // the commands know that themselves
    if (std::ranges::count(arguments, "--in-memory") == 0) arguments.insert(arguments.end(), {"--data", folder_ + "/" + name});
    arguments.insert(arguments.end(),
                     {"--headless", "--threads", "2", "--size", "1280x720", "--services", "http://127.0.0.1:0", "--net-delay",
                      "80", "--net-loss", "2", "--net-seed", std::to_string(programs_.size()), "--script", "-"});
    return Start(name, arguments);
}

Program& Tour::The(std::string_view name) {
    return *std::ranges::find(programs_.rbegin(), programs_.rend(), name, &Program::Name);
}

void Tour::Do(std::string_view seam, std::initializer_list<Lines> players) {
    // The second line is a comment. Each program comes for it once the first ones are done.
    for (const bool isLast : {false, true}) {
        for (const auto& [player, lines] : players) player->Send(isLast ? "#" : lines);
        for (const auto& [player, lines] : players) {
            const bool isDone = Await([&] { return !player->IsRunning() || player->HasTakenAll(); });
            if (!player->IsRunning()) Fail(seam, *player, fmt::format("has ended with {}", player->ExitCode()));
            if (!isDone) Fail(seam, *player, "hangs");
        }
    }
}

void Tour::ExpectEnd(std::string_view seam, Program& program, int exitCode) {
    if (!Await([&] { return !program.IsRunning(); })) Fail(seam, program, "does not end");
    if (program.ExitCode() != exitCode) Fail(seam, program, fmt::format("has ended with {}", program.ExitCode()));
}

void Tour::Kill(Program& program) {
    program.Signal(SIGKILL);
    Await([&] { return !program.IsRunning(); });
}

std::string Tour::ExpectLog(std::string_view seam, Program& program, std::string_view words) {
    std::string log;
    size_t begin = std::string::npos, end = std::string::npos;
    const auto isSaid = [&] {
        log = program.Log();
        begin = log.find(words);
        end = begin == std::string::npos ? begin : log.find_first_of(" \n", begin + words.size());
        return end != std::string::npos;
    };
    Await([&] { return isSaid() || !program.IsRunning(); });
    if (!isSaid()) Fail(seam, program, fmt::format("does not say \"{}\"", words));
    begin += words.size();
    return log.substr(begin, end - begin);
}

void Tour::Picture(Program& player, std::string_view name) {
    if (const std::optional<std::string> file = PictureFile(name)) Do("picture", player, "picture " + *file);
}

std::optional<std::string> Tour::PictureFile(std::string_view name) {
    const char* folder = std::getenv("TOUR_PICTURES");
    if (!folder) return std::nullopt;
    return fmt::format("{}/tour-{}.png", std::filesystem::absolute(folder).string(), name);
}

bool Tour::Await(const std::function<bool()>& isSo) {
    const bool isInTime = WaitFor(Patience, [&] { return (isInterrupted_ |= signals_.Take().has_value()) || isSo(); });
    if (!isInterrupted_) return isInTime;
    GTEST_FLAG_SET(fail_fast, true);  // the other stops don't begin
    throw std::runtime_error("The tour was interrupted");
}

}  // namespace tour
