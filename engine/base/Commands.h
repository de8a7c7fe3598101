#pragma once

#include "engine/base/Maths.h"

#include <initializer_list>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// A sub-command of the program, started by name from a shell. Any .cpp file may add some:
//
//   static int DrawRoads(std::span<const std::string> arguments) {
//       Options options(arguments);
//       const int lanes = options.Number("--lanes", 1, 1, 3);
//       const std::string picture = options.Text("--picture", "roads.png");
//       options.ExpectNoMore();
//       ...
//       return 0;  // the exit code
//   }
//   COMMAND("roads", "[--lanes N] [--picture FILE]", "Builds a city's roads and draws them", DrawRoads);
struct Command {
    std::string_view Name, Usage, Help;
    int (*Run)(std::span<const std::string> arguments);
};

std::vector<Command>& Commands();

// The command line is wrong. The program prints only this text, and exits with 2.
struct UsageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Parses the arguments after a command's name. Each mistake throws a UsageError.
class Options {
public:
    explicit Options(std::span<const std::string> arguments) : rest_(arguments.begin(), arguments.end()) {}

    bool Has(std::string_view name) const;  // it was typed, and not yet taken
    // Throws when one of these was typed, as in "--grid does not apply beside --roads". Ask before taking them.
    void Refuse(std::initializer_list<std::string_view> names, std::string_view when) const;

    bool Flag(std::string_view name);
    std::string Text(std::string_view name, std::string_view otherwise);
    int Number(std::string_view name, int otherwise, int least, int most);
    std::optional<int> MaybeNumber(std::string_view name, int least, int most);
    std::optional<Int2> MaybePair(std::string_view name, int least, int most);  // "6x6"
    std::string Next(std::string_view what);  // the next one that belongs to no option; ask for options first
    void ExpectNoMore() const;
    const std::vector<std::string>& Rest() const { return rest_; }  // what was not taken, for somebody else

private:
    std::vector<std::string> rest_;
};

}  // namespace engine

#define COMMAND(name, usage, help, run) \
    static const bool commandAdded##run = (::engine::Commands().push_back({name, usage, help, run}), true)
