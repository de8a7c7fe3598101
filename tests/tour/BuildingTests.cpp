/*
 * Runs one world server for two accounts and two player programs that join it. The first builds on
 * her own ground and pays, the second walks over and must not be offered to sell what she built,
 * and at the end she sells it herself. Server, programs and world live through the whole test, so
 * each step relies on what the earlier ones left behind.
 */
#include "tests/tour/Tour.h"

#include <fmt/format.h>

namespace tour {
namespace {

TEST_F(Tour, AFriendCannotRemoveWhatOneBuilds) {
    Serve("world", {"server", "--accounts", "2"}, "server listens on ");
    // With a floor in one's hands one reads where one's ground is.
    constexpr auto* ToTheGrounds = R"(
        see "Walk"
        press H
        press X
        click "House"
        click "Floors"
        click "Wooden floor"
        wait 0.5
        mouse by 2037 0
        keys down W Shift
        see "{}"
        keys up W Shift
        wait 0.3)";
    Program& anna = Play("anna", {"join", "../world/world/player1.join"});
    ExpectLog("generated city", anna, "fingerprint ");
    Do("generated city", anna, fmt::format(ToTheGrounds, "Aim at your ground"));
    Program& bert = Play("bert", {"join", "../world/world/player2.join"});
    ExpectLog("generated city", bert, "fingerprint ");
    Do("building, money", {{&anna, R"(
        mouse by -140 -300
        keys down W
        gone "yellow posts"
        wait 0.3
        keys up W
        wait 0.3
        mouse down
        mouse up
        see "$492"
        press 2
        see "Wall"
        wait 0.4
        mouse down
        mouse up
        see "$482"
        press Escape)"},
                           {&bert, fmt::format(ToTheGrounds, "to your left")}});
    // He stands behind her. His own ground is the next one.
    Do("building, owners", bert, "press Escape\nmouse by 15 -30\nhold W 1\npress E\nwait 1\ngone \"sell it\"");
    Picture(bert, "building");
    // Her sum went from $492 to $482 when the wall was placed. Any change after the sale makes
    // $482 go, so the price paid back isn't fixed here.
    Do("building, owners", anna, "press E\nsee \"sell it\"\nhold Delete 1\ngone \"$482\"");
}

}  // namespace
}  // namespace tour
