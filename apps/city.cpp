// Everything that can be started from a shell, by name. What there is to start registers itself: see COMMAND.
#include "engine/base/Commands.h"

#include <cstdio>

using namespace engine;

namespace {

// What shows most of the city while there is no window to play it in.
constexpr std::string_view Showpiece = "rings";

const Command* Find(std::string_view name) {
    for (const Command& command : Commands()) {
        if (command.Name == name) return &command;
    }
    return nullptr;
}

void PrintUsage(const Command& command) { fmt::print("  ./run {} {}\n      {}\n", command.Name, command.Usage, command.Help); }

int PrintHelp() {
    fmt::print("The game has no window yet. What can be started:\n\n");
    std::sort(Commands().begin(), Commands().end(), [](auto& a, auto& b) { return a.Name < b.Name; });
    for (const Command& command : Commands()) PrintUsage(command);
    return 0;
}

int Run(std::vector<std::string> arguments) {
    if (arguments.empty()) {
        if (!Find(Showpiece)) return PrintHelp();
        fmt::print("The game has no window yet, so here is \"{}\". ./run --help lists what else there is.\n\n", Showpiece);
        arguments.emplace_back(Showpiece);
    }
    const std::string name = arguments.front();
    if (name == "--help" || name == "-h" || name == "help") return PrintHelp();
    const Command* command = Find(name);
    if (!command) throw UsageError(fmt::format("There is no \"{}\". ./run --help lists what there is.", name));
    arguments.erase(arguments.begin());
    if (Options(arguments).Flag("--help")) {
        PrintUsage(*command);
        return 0;
    }
    return command->Run(arguments);
}

}  // namespace

int main(int count, char** arguments) {
    try {
        return Run({arguments + 1, arguments + count});
    } catch (const UsageError& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 2;
    }
}
