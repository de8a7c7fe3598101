/*
 * Plays clients that write their own messages and checks that the server believes them only as far
 * as it has seen the same. NumberIn, AnyCar and FunctionHash supply what a message needs: the
 * number of a component, the object it belongs to and the function to call. The first tests speak
 * for a client that has no seat, by chosen lies and by mutated messages. The last two first let
 * the liar take the wheel by the rules, so that its commands come from the real driver and have to
 * be judged by what they say.
 */
#include "engine/scene/Assets.h"
#include "game/vehicles/VehicleImpacts.h"
#include "game/vehicles/VehicleMeshesDeformation.h"
#include "tests/game/vehicles/Garage.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

namespace game {
namespace {

// Gives the place of the first T among the prefab's network components, counting inactive
// children, as the number has to fit the order in which the object numbers them. If there is no T,
// the result is the count of them all, which is nobody's number.
template <typename T>
uint8_t NumberIn(std::string_view prefab) {
    const auto all = Assets::LoadTemplate(prefab)->GetAllInChildren<NetworkComponent>(/*includeInactive=*/true);
    const auto found = std::ranges::find_if(all, [](const auto* each) { return dynamic_cast<const T*>(each); });
    return static_cast<uint8_t>(found - all.begin());
}

// The first object known to the liar whose source ends with that kind, such as
// "World/Vehicles/Saloon" for "Saloon", or 0 as long as it has heard of none.
uint32_t AnyCar(const BarePlayer& liar, std::string_view kind = "Saloon") {
    const auto found = std::ranges::find_if(liar.Objects, [&](const auto& each) { return each.second.Source.ends_with(kind); });
    return found == liar.Objects.end() ? 0 : found->first;
}

// A reference to a component, as it travels.
struct Address {
    // The order and the widths of these two fields are part of the message.
    uint32_t Object;
    uint8_t Component;
};

// The object to speak for is a parameter, so that the liar can also ask in the name of somebody
// else's player.
void AskForSeat(BarePlayer& liar, uint32_t as, int32_t seat) {
    liar.Command(as, NumberIn<PlayerInteraction>("World/Player"), FunctionHash("PlayerInteraction", "CmdRequestEntering"),
                 Address{AnyCar(liar), NumberIn<VehicleSync>("World/Vehicles/Saloon")}, seat);
}
// Speaks for the first saloon whether or not the liar drives it. The command has to be spelt just
// as the class spells it, since it is found by its hash.
template <typename... Arguments>
void SayOfImpacts(BarePlayer& liar, std::string_view command, const Arguments&... arguments) {
    liar.Command(AnyCar(liar), NumberIn<VehicleImpacts>("World/Vehicles/Saloon"), FunctionHash("VehicleImpacts", command),
                 arguments...);
}

// Puts into one text what a lie could change: the player's health, seat and experience, and the
// health and place of each car. Places are rounded to the metre, so a car that settles by a
// centimetre makes no difference, while the step of one metre claimed below would show.
std::string StateOf(int id) {
    const PlayerInteraction& person = *PlayerNumber(id).Owner().Get<PlayerInteraction>();
    std::string state = fmt::format("health {} in {} xp {}", *HealthOf(id).currentHealth, person.IsInVehicle(),
                                    *PlayerNumber(id).experiencePoints);
    for (const VehicleHealth* car : PlayerNumber(id).Place()->FindAll<VehicleHealth>())
        state += fmt::format(", car {} {:.0f}", *car->currentHealth, car->Owner().Position().z);
    return state;
}

TEST(CarThief, GetsNothingByLies) {
    // None of these liars has been given a seat, so each command has to fail, whatever numbers it
    // carries.
    const Lie lies[] = {
        {"sits down from afar", [](BarePlayer& liar, const Known&) { AskForSeat(liar, liar.Player, 0); }},
        {"takes a seat that is not there", [](BarePlayer& liar, const Known&) { AskForSeat(liar, liar.Player, INT32_MIN); }},
        {"seats somebody else", [](BarePlayer& liar, const Known& known) { AskForSeat(liar, known.Neighbour, 0); }},
        {"wrecks a car that it does not drive",
         [](BarePlayer& liar, const Known&) { SayOfImpacts(liar, "CmdSetCrashDemage", 100); }},
        {"runs somebody over with it",
         [](BarePlayer& liar, const Known& known) {
             SayOfImpacts(liar, "CmdSetPlayerDemage", 100, Address{known.Neighbour, NumberIn<Health>("World/Player")});
         }},
        {"counts passers-by", [](BarePlayer& liar, const Known&) { SayOfImpacts(liar, "CmdCountPasserBy"); }},
        {"moves it",
         [](BarePlayer& liar, const Known&) { liar.Claim(AnyCar(liar), liar.Objects[AnyCar(liar)].Position + Forward); }},
    };
    ExpectHarmless(lies, StateOf);
}

// What honest drivers say, for the WorldFuzzer to mutate.
TEST(Liar, CannotHarmByMutationsOfARide) {
    // Set before the fuzzer is made, so that it has these messages from its first frame.
    WorldFuzzer::MoreMessages = {
        [](const BarePlayer& client, RandomGenerator& random) {
            // Written in the order of the command's arguments, first the car and then the seat.
            NetWriter body;
            body.Write(Address{AnyCar(client), NumberIn<VehicleSync>("World/Vehicles/Saloon")}, random.NextInt(0, 4));
            return Pack(client.CommandFor(client.Player, NumberIn<PlayerInteraction>("World/Player"),
                                          FunctionHash("PlayerInteraction", "CmdRequestEntering"), body.View()));
        },
        [](const BarePlayer& client, RandomGenerator&) {
            // Getting out takes no arguments, hence the empty body.
            return Pack(client.CommandFor(client.Player, NumberIn<PlayerInteraction>("World/Player"),
                                          FunctionHash("PlayerInteraction", "CmdRequestExiting"), {}));
        }};
    WorldFuzzer fuzzer(3);
    for (int frame = 0; frame < 300; ++frame) fuzzer.Frame();
    fuzzer.Finish();
}

// At the wheel, its word counts as far as the server has seen the same.
TEST(Driver, KillsNobodyWithAStandingCar) {
    TestWorld world;
    TestPeer& ann = world.Join(1);
    BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
    world.Run(0.3f);
    // The liar gets the driver's door and the victim the one beside it, so the victim stands right
    // next to the car.
    world.Server.Do([] { PutAtDoor(2), PutAtDoor(1, 1); });
    world.Run(0.2f);
    world.Den.Do([&] { AskForSeat(liar, liar.Player, 0); });
    world.Run(1.3f);
    // If it did not drive, the commands below could be refused for that reason alone, and the test
    // would show nothing.
    ASSERT_EQ(world.Server.Do([] { return DriverOf(); }), "P2");
    const uint32_t victim = world.Server.Do([] { return PlayerNumber(1).NetId(); });
    const auto experience = [&] { return world.Server.Do([] { return *PlayerNumber(2).experiencePoints; }); };
    const int before = experience();
    world.Den.Do([&] {
        SayOfImpacts(liar, "CmdSetPlayerDemage", 100, Address{victim, NumberIn<Health>("World/Player")});
        SayOfImpacts(liar, "CmdSetCrashDemage", 100);
        SayOfImpacts(liar, "CmdCountPasserBy");
        liar.Claim(AnyCar(liar), liar.Objects[AnyCar(liar)].Position + Forward * 200.0f);  // it has no such motor
        // One blow beyond all measure and one that is possible; just one dent may be on the list
        // afterwards.
        for (const float speed : {1e30f, 5.0f}) {
            liar.Command(AnyCar(liar), NumberIn<VehicleMeshesDeformation>("World/Vehicles/Saloon"),
                         FunctionHash("VehicleMeshesDeformation", "CmdDent"), Dent{Zero, Forward * speed});
        }
    });
    world.Run(0.5f);
    EXPECT_FALSE(ann.Do([] { return *HealthOf(1).isDeath; }));
    EXPECT_EQ(experience(), before);
    EXPECT_EQ(world.Server.Do([] { return *Car().Owner().Get<VehicleHealth>()->currentHealth; }), VehicleHealth::maxHealth);
    EXPECT_EQ(world.Server.Do([] { return Car().Owner().Get<VehicleMeshesDeformation>()->dents->size(); }), 1U);
    // The car is parked within 30 metres of the origin, so the claimed jump of 200 would show.
    EXPECT_LT(world.Server.Do([] { return Length(Flat(Car().Owner().Position() - Car().Place()->Origin())); }), 30);
}

// Its passenger is as near as can be, and it need not say that it falls.
TEST(Driver, HarmsNobodyInItsSeatsAndFallsLikeOthers) {
    for (const std::string_view kind : {"Saloon", "Aeroplane"}) {
        SCOPED_TRACE(kind);
        // Cars are numbered by their NetId, and the aeroplane is number 3.
        const size_t number = kind == "Saloon" ? 0 : 3;
        TestWorld world;
        TestPeer& ann = world.Join(1);
        BarePlayer& liar = world.AddBare(Request{TokenOf(2), "Alpha"});
        world.Run(0.3f);
        world.Server.Do([&] { PutAtDoor(2, 0, number), PutAtDoor(1, 1, number); });
        world.Run(0.2f);
        const std::string prefab = fmt::format("World/Vehicles/{}", kind);
        world.Den.Do([&] {
            liar.Command(liar.Player, NumberIn<PlayerInteraction>("World/Player"),
                         FunctionHash("PlayerInteraction", "CmdRequestEntering"),
                         Address{AnyCar(liar, kind), NumberIn<VehicleSync>(prefab)}, 0);
        });
        ann.Do([&] { AskFor(1, number); });
        world.Run(1.3f);
        // Both have to sit in the same vehicle, or the harm below would be refused for another
        // reason.
        ASSERT_EQ(world.Server.Do([&] { return DriverOf(number); }), "P2");
        ASSERT_TRUE(ann.Do([] { return Person(1).IsInVehicle(); }));
        const Vec3 start = liar.Objects[AnyCar(liar, kind)].Position;
        liar.Epoch = 0;  // nobody has put the vehicle elsewhere
        for (int frame = 0; frame < 60; ++frame) {
            // Claims to rise by 0.15 metres a frame, or 9 metres a second, and ends 8.85 metres
            // up. An aeroplane can do that, a saloon cannot.
            world.Den.Do([&] { liar.Claim(AnyCar(liar, kind), start + Up * (0.15f * static_cast<float>(frame))); });
            world.Frame();
        }
        const uint32_t victim = world.Server.Do([] { return PlayerNumber(1).NetId(); });
        world.Den.Do([&] {
            liar.Command(AnyCar(liar, kind), NumberIn<VehicleImpacts>(prefab),
                         FunctionHash("VehicleImpacts", "CmdSetPlayerDemage"), 100,
                         Address{victim, NumberIn<Health>("World/Player")});
            // Gets out while it claims to be in the air, without a word about falling.
            liar.Command(liar.Player, NumberIn<PlayerInteraction>("World/Player"),
                         FunctionHash("PlayerInteraction", "CmdRequestExiting"));
        });
        world.Run(0.7f);
        EXPECT_FALSE(world.Server.Do([] { return *HealthOf(1).isDeath; }));
        // The server has to work out the fall by itself: it awaits one from the aeroplane, whose
        // climb it believed, and none from the saloon.
        EXPECT_EQ(world.Server.Do([] { return *HealthOf(2).waitingForFallDamage; }), kind == "Aeroplane");
    }
}

}  // namespace
}  // namespace game
