#include "tests/tour/Tour.h"

#include <fmt/format.h>

namespace tour {
namespace {

TEST_F(Tour, AFriendCannotRemoveWhatOneBuilds) {
    Serve("world", {"server", "--accounts", "2"}, "server listens on ");
    constexpr auto* ToHerGround = R"(
        see "Walk"
        press H
        mouse by 4074 0
        wait 0.5
        hold W Shift 9.3
        mouse by -280 0
        wait 0.3
        hold W {}
        mouse by -200 -700
        wait 0.4)";
    Program& anna = Play("anna", {"join", "../world/world/player1.join"});
    ExpectLog("generated city", anna, "fingerprint ");
    Do("generated city", anna, fmt::format(ToHerGround, 4.2));
    Program& bert = Play("bert", {"join", "../world/world/player2.join"});
    ExpectLog("generated city", bert, "fingerprint ");
    // He stops behind her: who is pushed aside looks past her own wall.
    Do("building, money", {{&anna, R"(
        press 1
        see "Wooden floor"
        wait 0.4
        mouse down
        mouse up
        wait 0.5
        press 2
        mouse by 400 350
        see "Wall"
        wait 0.4
        mouse down
        mouse up
        see "$482"
        press Escape
        mouse by -400 -350)"},
                           {&bert, fmt::format(ToHerGround, 3.2)}});
    Do("building, owners", bert, "press E\nwait 1\ngone \"Sell it\"");
    Picture(bert, "building");
    Do("building, owners", anna, "press E\nsee \"Sell it\"\npress Escape\ngone \"$482\"");
}

}  // namespace
}  // namespace tour
