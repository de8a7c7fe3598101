/*
 * Lets a dishonest client send building commands straight to the server and checks that nobody
 * else's money or buildings change. StateOf turns a player's money and buildings into text, and
 * BuildWalls gives everybody something to lose. The first test hands both to ExpectHarmless with a
 * table of lies, and the second follows one wall through a spoilt turn and repeated sales. The
 * third lets a WorldFuzzer run on valid building messages, which are registered when the program's
 * static objects are initialised.
 */
#include "tests/game/property/BuildSite.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

namespace game {
namespace {

// The player passed here is the one whose PlacementModule is addressed, not the one who speaks, so
// a liar can give orders in another's name. The command is hashed from its text at run time, so a
// misspelt name still compiles.
template <typename... Arguments>
void SayOfBuildings(BarePlayer& liar, uint32_t player, std::string_view command, const Arguments&... arguments) {
    liar.Command(player, ComponentNumber<PlacementModule>(), FunctionHash("PlacementModule", command), arguments...);
}

std::string StateOf(int id) {
    // Money comes first, then what this player owns in the place he is in. Buildings of other
    // owners there are passed over, so each player's text changes through his own property alone.
    std::string state = fmt::format("{}$", *PlayerNumber(id).funds);
    for (const PlaceableObject* each : PlayerNumber(id).Place()->FindAll<PlaceableObject>()) {
        const Int3 at(each->Owner().Position());
        if (each->ownerId == id) state += fmt::format(", {} at {} {} {}", each->Name(), at.x, at.y, at.z);
    }
    return state;
}

// On the server. Everybody has a wall on his ground.
void BuildWalls() {
    for (const auto& [id, player] : *NetPlayer::onlinePlayers) {
        // Whoever already has a wall in his text is passed over, so calling this again builds no
        // second one for him and costs him nothing.
        if (StateOf(id).find("Wall") == std::string::npos)
            BuilderOf(id).CmdPlace("Wall", BuilderOf(id).propertyArea->Owner().Position(), Identity);
    }
}

TEST(Liar, HarmsNobodyButItself) {
    // Tells the same lie to three modules: the liar's own, a neighbour's and a foreigner's. The
    // spot is measured from the liar's origin each time.
    const auto place = [](std::string name, Vec3 beside) {
        return [=](BarePlayer& liar, const Known& known) {
            for (const uint32_t player : {liar.Player, known.Neighbour, known.Foreigner})
                SayOfBuildings(liar, player, "CmdPlace", name, liar.Origin() + beside, Identity);
        };
    };
    // Tries the lie on every object id the liar has been shown, his neighbours' included. The
    // foreigner is added by hand, so that he is tried whether or not the liar has seen him.
    const auto others = [](const auto& tell) {
        return [=](BarePlayer& liar, const Known& known) {
            for (const auto& [id, seen] : liar.Objects) tell(liar, id);
            tell(liar, known.Foreigner);
        };
    };
    const Lie lies[] = {
        {"builds on the square", place("Wall", {0, 2, 0})},
        {"builds what there is not", place("Palace", {0, 2, 0})},
        {"builds in the sky", place("Wall", {-24, 80, -54})},
        {"moves everything onto the street", others([](BarePlayer& liar, uint32_t id) {
             SayOfBuildings(liar, liar.Player, "CmdEdit", id, liar.Origin(), Identity);
         })},
        {"sells as others",
         [](BarePlayer& liar, const Known& known) { SayOfBuildings(liar, known.Neighbour, "CmdEditDelete", known.Neighbour); }},
        {"takes other ground", [](BarePlayer& liar, const Known&) { SayOfBuildings(liar, liar.Player, "TargetAreaId", 0); },
         /*IsClosed=*/true},
    };
    ExpectHarmless(lies, StateOf, BuildWalls);
}

TEST(Liar, SellsOnlyWhatIsItsOwnAndOnce) {
    TestWorld world;
    world.Join(1);
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
    world.Run(0.5f);
    world.Server.Do(BuildWalls);
    world.Run(0.2f);
    const std::string before = world.Server.Do([] { return StateOf(1); });
    const Vec3 ground = world.Server.Do([] { return BuilderOf(2).propertyArea->Owner().Position(); });
    world.Den.Do([&] {
        // Each component is a finite float, but its square, 1e60, lies beyond the largest float of
        // about 3.4e38. A length taken the plain way becomes infinite, so a test for finite
        // components alone wouldn't catch this rotation.
        constexpr float Huge = 1e30f;
        for (const auto& [id, seen] : liar.Objects)
            SayOfBuildings(liar, liar.Player, "CmdEdit", id, ground, Quat(Huge, Huge, -Huge, Huge));
    });
    world.Run(0.3f);
    world.Server.Do([] {
        for (const PlaceableObject* each : Stage::Current().FindAll<PlaceableObject>())
            EXPECT_NEAR(glm::length(each->Owner().Rotation()), 1, 0.01f);
    });
    world.Den.Do([&] {
        // Three rounds go out without a frame between them, and they name every object seen, not
        // just the liar's wall. One sale gives 500 - 10 + 7 = 497$. A second refund would make it
        // 504$, and a sale of the other player's wall would change his text.
        for (int i = 0; i < 3; ++i) {
            for (const auto& [id, seen] : liar.Objects) SayOfBuildings(liar, liar.Player, "CmdEditDelete", id);
        }
    });
    world.Run(0.3f);
    world.Server.Do([&] {
        EXPECT_EQ(StateOf(1), before);
        EXPECT_EQ(StateOf(2), "497$");
    });
}

// What honest builders say, for the WorldFuzzer to mutate.
const bool isBuilding = [] {
    // Packs a command as the client would send it to its own module. The arguments are written by
    // a callback when the message is asked for, so they fit what the client knows at that moment.
    const auto say = [](std::string_view command, auto arguments) {
        return [=](const BarePlayer& client, RandomGenerator&) {
            NetWriter body;
            arguments(client, body);
            return Pack(client.CommandFor(client.Player, ComponentNumber<PlacementModule>(),
                                          FunctionHash("PlacementModule", command), body.View()));
        };
    };
    const auto place = [](const BarePlayer& client) { return client.Origin() + Vec3(-24, 2, -54); };
    auto& messages = WorldFuzzer::MoreMessages;
    messages.emplace_back(say("CmdPlace", [=](const BarePlayer& client, NetWriter& out) {
        out.Write(std::string("Wall"), place(client), Identity);
    }));
    messages.emplace_back(say("CmdEdit", [=](const BarePlayer& client, NetWriter& out) {
        // Takes the highest id the client has seen. Before it has seen any, 0 fills the place, so
        // that the message still has all its arguments.
        out.Write(client.Objects.empty() ? 0 : client.Objects.rbegin()->first, place(client), Identity);
    }));
    messages.emplace_back(say("CmdEditDelete", [](const BarePlayer& client, NetWriter& out) {
        out.Write(client.Objects.empty() ? 0 : client.Objects.rbegin()->first);
    }));
    return true;
}();

TEST(Liar, CannotHarmByMutationsOfBuilding) {
    ASSERT_TRUE(isBuilding);
    WorldFuzzer fuzzer(4);
    for (int frame = 0; frame < 300; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    // Without this the test would also pass if hardly anything had been sent.
    EXPECT_GT(fuzzer.Messages, 100);
}

}  // namespace
}  // namespace game
