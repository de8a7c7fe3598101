// The program: the game, and everything else that can be started from a shell by name. Rooms register what they add to
// either: see RUN_PART and COMMAND.
#include "engine/base/Commands.h"
#include "engine/base/CrashReport.h"
#include "engine/base/Log.h"
#include "engine/hosting/Servers.h"
#include "engine/play/Play.h"
#include "engine/scene/Assets.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>

using namespace engine;

namespace {

void PrintUsage(const Command& command) { fmt::print("  ./run {} {}\n      {}\n", command.Name, command.Usage, command.Help); }

// Shows the options of the game first and then the commands by name.
void PrintHelp() {
    fmt::print(
        "./run [OPTIONS] opens the start menu. Without a display, or with --headless, it runs a city as fast as it can and tells how it went.\n"
        "The log goes to standard error. The exit code is 1 after an error in it, 2 after a mistake in the options, 130 after Ctrl-C.\n"
        "--details, which everything here takes, also logs what only a programmer wants to know.\n"
        "\n{}\nWhat else can be started:\n\n",
        PlayHelp());
    // Sorts the shared list itself. Nothing here relies on its former order, as Run finds a
    // command by its name.
    std::sort(Commands().begin(), Commands().end(), [](auto& a, auto& b) { return a.Name < b.Name; });
    for (const Command& command : Commands()) PrintUsage(command);
}

// Makes the path absolute for the message, so that it shows which folder was looked in when the
// program was started from the wrong place.
void ExpectContent() {
    const std::filesystem::path folder = std::filesystem::absolute(Assets::Root());
    if (!std::filesystem::is_directory(folder)) {
        throw std::runtime_error(
            fmt::format("There is no folder {}. Start the program with ./run, or in the folder that holds {}/", folder.string(),
                        Assets::Root()));
    }
}

// Chooses between the game, the help and a command, and returns the exit code.
int Run(std::vector<std::string> arguments) {
    if (std::erase(arguments, "--details") > 0) Log::ShowDetails();
    // No arguments, or options without a request for help, mean the game: "--cars 50" plays,
    // "rings --frames 10" goes on to the commands, and "--cars 50 --help" to the help.
    if (arguments.empty() || (arguments[0].starts_with("-") && !Options(arguments).Flag("--help") && arguments[0] != "-h")) {
        ExpectContent();
        return Play(arguments);
    }
    const std::string name = arguments[0];
    if (name.starts_with("-") || name == "help") {
        PrintHelp();
        return 0;
    }
    const auto command = std::find_if(Commands().begin(), Commands().end(), [&](auto& one) { return one.Name == name; });
    if (command == Commands().end())
        throw UsageError(fmt::format("There is no \"{}\". ./run --help lists what there is.", name));
    // The command gets its own arguments without its name. Help is answered before the content
    // folder is checked, so it also works from another folder.
    arguments.erase(arguments.begin());
    if (Options(arguments).Flag("--help")) {
        PrintUsage(*command);
        return 0;
    }
    ExpectContent();
    return command->Run(arguments);
}

}  // namespace

int main(int count, char** arguments) {
    ReportCrashes(count > 1 && *arguments[1] != '-' ? arguments[1] : "game");
    try {
        // On Linux this link leads to the running executable. If it cannot be read, the filesystem
        // error is a std::runtime_error and ends below with 1.
        LocalServers::SetProgram(std::filesystem::read_symlink("/proc/self/exe"));
        const int code = Run({arguments + 1, arguments + count});
        LocalServers::EndAll();
        // Buffered output may fail only when it is flushed, for example on a full disk. The flush
        // stands before the return so that its error counts there.
        if (std::fflush(stdout) != 0) Log::Error("The standard output cannot be written: {}", std::strerror(errno));
        // Logged errors turn a success into 1, but leave another code, such as 130, as it is.
        return code == 0 && Log::ErrorCount() > 0 ? 1 : code;
    } catch (const std::bad_alloc&) {
        // A fixed text without formatting, as there may be no memory left to format one.
        std::fputs("The memory has run out. Try a smaller city, or fewer cars\n", stderr);
        return 1;
    } catch (const UsageError& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 2;
    } catch (const std::runtime_error& error) {  // a file, a device
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
