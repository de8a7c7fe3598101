/*
 * Takes four players through accounts, lobby and a shared game, then kills first the host and
 * later the master server. All programs get the same options, so they meet at one master. Each
 * stage waits for what the others did in the one before, and the kills come last because they
 * can't be undone.
 */
#include "tests/tour/Tour.h"

#include <fmt/format.h>

namespace tour {
namespace {

TEST_F(Tour, FriendsGoOnAfterTheirHostWasKilled) {
    const std::string master = Serve("master", {"master"}, "--match-master ");
    const std::vector<std::string> options{"--match-master", master, "--game-port", std::to_string(engine::FreePort())};
    const auto find = [](std::string_view name) {
        return fmt::format(R"(
            click "Game with friends"
            click "Load"
            click "New account"
            type "Name" "{0}"
            type "Mail" "{0}@example.org"
            type "Password" "secret1"
            click "Sign up"
            click "Find a game"
            see "Lobby")",
                           name);
    };
    Program &anna = Play("anna", options), &bert = Play("bert", options), &carl = Play("carl", options),
            &dora = Play("dora", options);
    // She goes in alone and before the others, which makes her the host that is killed below.
    Do("accounts, master server, lobby", anna, find("Anna"));
    Do("lobby, host", {{&bert, find("Bert")}, {&carl, find("Carl")}, {&dora, find("Dora")}});
    // Each waits for another player's name before pressing Ready, so nobody is ready in a lobby
    // that is still filling.
    Do("lobby, host", {{&anna, "see \"Dora\"\nclick \"Ready\""},
                       {&bert, "see \"Dora\"\nclick \"Ready\""},
                       {&carl, "see \"Dora\"\nclick \"Ready\""},
                       {&dora, "see \"Anna\"\nclick \"Ready\""}});
    for (Program* player : {&anna, &bert, &carl, &dora}) {
        ExpectLog("game scene", *player, "fingerprint ");
        Do("game scene, screens of the open world", *player,
           "see \"Players: 4\"\npress Tab\nsee \"Inventory\"\npress Tab\ngone \"Inventory\"");
    }
    Picture(dora, "lobby");
    Kill(anna);
    // The three have to find each other again without her, so her name must go as well as theirs
    // appear.
    const std::string search =
        "wait 9\nclick \"Find a game\"\nsee \"Lobby\"\nsee \"Bert\"\nsee \"Carl\"\nsee \"Dora\"\ngone \"Anna\"";
    Do("a killed host", {{&bert, search}, {&carl, search}, {&dora, search}});

    Kill(The("master"));
    // Without the master the lobby remains for those in it, and they are told that it can't grow.
    const std::string silence = "wait 3\nsee \"nobody else can come\"";
    Do("a killed master server", {{&bert, silence}, {&carl, silence}, {&dora, silence}});
}

}  // namespace
}  // namespace tour
