#include "tests/tour/Tour.h"

#include <fmt/format.h>

namespace tour {
namespace {

TEST_F(Tour, AMatchEndsWithoutWhoDecidedIt) {
    Change("Scenes/MatchMenu.scene", "roundDuration 300", "roundDuration 12");
    Change("Scenes/MatchMenu.scene", "intervalDuration 10", "intervalDuration 3");
    const std::string rooms = Serve("rooms", {"rooms"}, "--rooms ");
    Program &carl = Play("carl", {"match", "--rooms", rooms}), &anna = Play("anna", {"match", "--rooms", rooms}),
            &bert = Play("bert", {"match", "--rooms", rooms});
    const auto join = [](std::string_view name) {
        return fmt::format(R"(
            type "Name" "{}"
            click "Next mode"
            see "Team deathmatch"
            click "Connect"
            see "Welcome to 'Dock")",
                           name);
    };
    Do("match menu, room service", carl, join("Carl"));
    Do("match menu, room service", {{&anna, join("Anna")}, {&bert, join("Bert")}});
    Do("rounds", {{&carl, "see \"Round 1\""}, {&anna, "see \"Round 1\""}, {&bert, "see \"Round 1\""}});
    Picture(anna, "match");
    Kill(carl);
    const std::string toTheResult = R"(
        wait 5
        see "Round 1 is over"
        see "Round 2"
        wait 6
        see "The match is over"
        see "Nobody has won"
        see "Press Connect to join")";
    Do("a lost master client, the end of the match", {{&anna, toTheResult}, {&bert, toTheResult}});
}

}  // namespace
}  // namespace tour
