/*
 * Plays the way of two friends from an invitation to a shared world and on to the next game. The
 * first player's program starts the servers and logs a line; the second types that line into his
 * menu, and both then sign up, meet in a world and chat.
 */
#include "tests/tour/Tour.h"

#include <fmt/format.h>

namespace tour {
namespace {

// The second player reaches the first one's servers as another machine would. They take free ports, since she keeps nothing.
TEST_F(Tour, FriendsMeetFromTheirStartMenus) {
    Program &anna = Play("anna", {"--address", "127.0.0.2", "--in-memory"}), &bert = Play("bert");
    Do("invitation", anna, "click \"Open world\"\nclick \"Invite friends\"\nsee \"tell them this line\"");
    Do("one choice for all games", anna,
       "click \"Play a match\"\nsee \"tell them this line\"\nclick \"Open world\"\nsee \"tell them this line\"");
    // Two searches, because the second needs the address that the first one found. Joined by a
    // space they are the line to pass on.
    const std::string address = ExpectLog("invitation", anna, "and type "),
                      line = address + " " + ExpectLog("invitation", anna, "and type " + address + " ");
    // With an 8 at its end the line is one letter too long and has to be refused before the right
    // one is typed.
    Do("friend's machine", bert,
       fmt::format(R"(
        click "Open world"
        click "Join a friend"
        type "Friend's line" "{0}8"
        press Return
        see "a letter too many"
        type "Friend's line" "{0}")",
                   line));
    Do("accounts", {{&anna, "click \"Load\"" + SignUp("Anna")}, {&bert, "click \"Load\"" + SignUp("Bert")}});
    Do("list of worlds", anna,
       fmt::format(R"(
        see "{}"
        click "New world"
        type "Name" "Garden"
        press Return
        click "Join"
        see "Nutrition")",
                   line));
    Do("friend's game server", bert, "click \"Garden\"\nclick \"Join\"\nsee \"Nutrition\"");
    Do("chat", {{&anna, "press T\ntype \"Where are you?\"\npress Return"}, {&bert, "see \"Where are you?\""}});
    Do("next game", bert, "press Escape\nclick \"Leave\"\nclick \"Menu\"\nclick \"Play a match\"\nsee \"Friend's line\"");
}

}  // namespace
}  // namespace tour
