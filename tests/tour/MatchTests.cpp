#include "tests/tour/Tour.h"

#include <fmt/format.h>

#include <csignal>

namespace tour {
namespace {

TEST_F(Tour, AMatchEndsWithoutWhoDecidedIt) {
    Change("Match/TeamMode.template", "roundDuration 300", "roundDuration 12");
    Change("Match/TeamMode.template", "intervalDuration 10", "intervalDuration 3");
    const std::string port = PortOf(Serve("rooms", {"rooms"}, "--rooms "));
    Change("Match/Rooms.asset", "RoomServiceSettings", "RoomServiceSettings\n  port " + port);
    Program &carl = Play("carl"), &anna = Play("anna"), &bert = Play("bert");
    const auto join = [](std::string_view name) {
        return fmt::format(R"(
            click "Play a match"
            click "Load"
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
        see "Round 1 of 2 is over"
        see "Round 2"
        wait 6
        see "The match is over"
        see "Nobody has won"
        see "Play again"
        see "Nobody has won"
        click "Close"
        see "Press Connect to join")";
    Do("a lost master client, the end of the match", {{&anna, toTheResult}, {&bert, toTheResult}});

    // The first game that misses the room service starts it again.
    const std::string again = "click \"Connect\"\nsee \"Welcome to 'Dock\"";
    const std::string lost = "wait 6\nsee \"The connection to the other players was lost\"\n";
    Do("match menu, room service", {{&anna, again}, {&bert, again}});
    Kill(The("rooms"));
    Do("a killed room service", {{&anna, lost + again}, {&bert, lost + again}});

    const bool hasAnnaStartedIt = anna.Log().find("The local server \"rooms\" runs") != std::string::npos;
    Program &first = hasAnnaStartedIt ? anna : bert, &other = hasAnnaStartedIt ? bert : anna;
    first.Signal(SIGTERM);
    ExpectEnd("whoever started the room service leaves", first, 128 + SIGTERM);
    Do("whoever started the room service leaves", other, "wait 7\nsee \"Waiting for another player\"");
}

}  // namespace
}  // namespace tour
