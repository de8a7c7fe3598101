/*
 * Checks pets, outfits, name plates, emotes and experience in a simulated world where a server and
 * several players each have a stage of their own. A test usually changes something on the server
 * or through a player's devices, runs the world for a while so that the change can spread, and
 * then compares what the peers see. The helpers look at the stage of the peer whose Do is running,
 * so one lambda can be asked of all of them. The last part sends forged and mutated commands to
 * the server and checks that others aren't harmed.
 */
#include "engine/animation/Animator.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/people/Person.h"
#include "engine/physics/Colliders.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Layers.h"
#include "engine/ui/Elements.h"
#include "game/persona/Companion.h"
#include "game/persona/CompanionManager.h"
#include "game/persona/EmoteWheel.h"
#include "game/persona/ExperienceManager.h"
#include "game/persona/OutfitManager.h"
#include "game/screens/WorldLabel.h"
#include "game/world/Situation.h"
#include "tests/game/items/BareFighter.h"
#include "tests/game/items/Fight.h"
#include "tests/game/world/Liars.h"
#include "tests/game/world/WorldFuzzer.h"

#include <gtest/gtest.h>

namespace game {
namespace {

std::vector<Companion*> Pets() { return Stage::Current().FindAll<Companion>(); }
// An empty name goes with a count of 0, which empties the slot. To be called on the server, which
// owns the inventories.
void SetPet(int id, std::string_view name) {
    ThingsOf(id).slots.Set(PlayerInventoryModule::CompanionSlot, {Item::Of(name), name.empty() ? 0 : 1});
}
// The city, which brings a mesh to walk on, is another room's.
void MakeMeadow() {
    // A thin slab of 200 by 200 with a surface to walk on, copied into the place where player 1
    // is. He must have joined before, and the meadow must lie there before his pet is made.
    SceneObject& meadow = Stage::Current().CreateTemplate("Meadow");
    meadow.Add<BoxCollider>().SetSize({200, 0.02f, 200});
    meadow.Add<NavMeshSurface>();
    PlayerNumber(1).Place()->Copy(meadow, PlayerNumber(1).Place()->Origin());
}
// Throws when there is no pet, so a missing one can't pass for a near one.
float WayFromPetTo(int id) { return Distance(Pets().at(0)->Owner().Position(), PlayerNumber(id).Owner().Position()); }

// Pets

TEST(Pets, TrotAfterTheirOwnerUntilHeHasLeft) {
    // Account 2 plays on the server itself, so the pet is watched from a host, from its owner and
    // from another client.
    TestWorld world(TestNetwork::Over::Loopback, /*hostAccount=*/2);
    TestPeer &owner = world.Join(1), &friendOfHis = world.Join(4);
    world.Server.Do([] { MakeMeadow(), SetPet(1, "Dog"); });
    world.Run(0.3f);
    const std::array peers{&world.Server, &owner, &friendOfHis};
    for (TestPeer* peer : peers) EXPECT_EQ(peer->Do([] { return Pets().size(); }), 1u);
    EXPECT_NEAR(world.Server.Do([] { return WayFromPetTo(1); }), 2, 0.3f);

    // He walks, then sprints, for 4 s. On the way the pet must trail him, neither clinging to him
    // nor left behind: between 1.5 and 9. After 4 s of rest it must have caught up to less than 2
    // and stand still on every screen.
    for (const bool sprints : {false, true}) {
        owner.Do([&] { Devices().Press(Key::S), sprints ? Devices().Press(Key::LeftShift) : void(); });
        world.Run(4);
        const float behind = world.Server.Do([] { return WayFromPetTo(1); });
        EXPECT_TRUE(behind > 1.5f && behind < 9) << behind;
        owner.Do([] { Devices().ReleaseAll(); });
        world.Run(4);
        for (TestPeer* peer : peers) {
            peer->Do([] {
                EXPECT_LT(WayFromPetTo(1), 2);
                EXPECT_TRUE(Pets()[0]->isStopped);
            });
        }
    }

    // She joined long after the pet was made, so its label must come from state that newcomers
    // receive, not from an event they missed.
    TestPeer& latecomer = world.Join(3);
    EXPECT_EQ(latecomer.Do([] { return Pets().at(0)->companionText->label->text; }), "P1's companion");
    world.Kill(owner);
    // A killed peer says no goodbye; the server notices only by its silence. The pet must be gone
    // everywhere after 11 s.
    world.Run(11);
    for (TestPeer* peer : {&world.Server, &friendOfHis, &latecomer}) EXPECT_TRUE(peer->Do([] { return Pets().empty(); }));
}

TEST(Pets, AreWhatLiesInTheSlot) {
    TestWorld world;
    world.Join(1);
    // Changes the slot and counts the pets 0.2 s later. An apple gives none, and a dog after an
    // empty slot shows that removing a pet doesn't prevent the next.
    const auto petsAfter = [&](std::string_view item) {
        world.Server.Do([&] { SetPet(1, item); });
        world.Run(0.2f);
        return world.Server.Do([] { return Pets().size(); });
    };
    EXPECT_EQ(petsAfter("Apple"), 0u);
    EXPECT_EQ(petsAfter("Dog"), 1u);
    EXPECT_EQ(petsAfter(""), 0u);
    EXPECT_EQ(petsAfter("Dog"), 1u);
}

// Looks

TEST(Looks, TellFriendsApartOnEveryScreen) {
    TestWorld world;
    // A name's hash modulo 8 gives the look it would get by itself. The loop below looks for an id
    // with the same remainder as player 1, so the two really compete for one look; ids picked at
    // random would mostly differ anyway.
    const auto wishOf = [](int id) { return StableHash(fmt::format("Player{}", id)) % 8; };
    int friendId = 2;
    while (wishOf(friendId) != wishOf(1)) ++friendId;
    const std::array peers{&world.Join(1), &world.Join(friendId)};
    world.Run(0.3f);
    const auto lookOf = [](TestPeer* peer, int id) {
        return peer->Do([&] { return PlayerNumber(id).Owner().Get<Person>()->Renderer().mesh; });
    };
    // The two must differ on one screen, and each must look the same on both: a choice made by
    // every client for itself could fail the second check.
    EXPECT_NE(lookOf(peers[0], 1), lookOf(peers[0], friendId));
    for (const int id : {1, friendId}) EXPECT_EQ(lookOf(peers[0], id), lookOf(peers[1], id));
}

TEST(Looks, OfBotsAreNoPlayers) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    // A player object spawned without a connection behind it is a bot.
    world.Server.Do([] {
        const NetPlayer& player = PlayerNumber(1);
        NetworkServer::Spawn(player.Make(*Assets::LoadTemplate("World/Player"), player.Owner().Position()));
    });
    world.Run(0.3f);
    me.Do([] {
        for (const NetPlayer* each : Stage::Current().FindAll<NetPlayer>()) {
            const auto& mesh = each->Owner().Get<Person>()->Renderer().mesh;
            const auto isWorn = [&](const auto& look) { return look->NearMesh() == mesh; };
            // Exactly one may hold: for a player a look from the list is worn and IsBot is false;
            // for a bot it is the other way round. Comparing for inequality covers both with one
            // line.
            EXPECT_NE(std::ranges::any_of(Me().Owner().Get<OutfitManager>()->looks, isWorn), each->IsBot());
        }
    });
}

TEST(Looks, AreThoseOfTheClothesInTheSlot) {
    TestWorld world;
    const std::array peers{&world.Join(1), &world.Join(2)};
    const auto look = [] { return PlayerNumber(1).Owner().Get<Person>()->Renderer().mesh; };
    // Taken before the slot is touched, to have something to compare with when the clothes come
    // off.
    const auto everyday = peers[0]->Do(look);
    // True only if both screens show the wanted mesh. The mesh is compared by part of its name, so
    // "Outfits/Suit" is enough.
    const auto wears = [&](std::string_view item, std::string_view clothes) {
        world.Server.Do([&] {
            ThingsOf(1).slots.Set(PlayerInventoryModule::OutfitSlot, {Item::Of(item), item.empty() ? 0 : 1});
        });
        world.Run(0.2f);
        return std::ranges::all_of(peers, [&](TestPeer* peer) { return peer->Do(look).find(clothes) != std::string::npos; });
    };
    EXPECT_TRUE(wears("Suit", "Outfits/Suit"));
    // A newcomer must see clothes that were put on before she came.
    EXPECT_TRUE(world.Join(3).Do(look).find("Outfits/Suit") != std::string::npos);
    // An apple in the slot is no outfit, so he falls back to his everyday look, just as with an
    // empty slot.
    EXPECT_TRUE(wears("Apple", everyday));
    EXPECT_TRUE(wears("Biker jacket", "Outfits/Biker"));
    EXPECT_TRUE(wears("", everyday));
}

TEST(Looks, NamesDoNotShowThroughHouses) {
    TestWorld world;
    TestPeer& me = world.Join(1);
    world.Join(2);
    // The frames come first, because the name plate reacts to a new obstacle only as time passes.
    const auto seesName = [&] {
        world.Run(0.3f);
        return me.Do([] { return PlayerNumber(2).nameplate->label->Owner().IsActiveInHierarchy(); });
    };
    EXPECT_TRUE(seesName());
    const Ref<SceneObject> house = me.Do([] {
        SceneObject& built = Stage::Current().CreateTemplate("House");
        built.Add<BoxCollider>();
        // The box stands halfway between the camera and a point 1.6 above the friend's feet, so it
        // cuts the line of sight. It is built only on the watcher's stage, where the plate is
        // hidden.
        const Vec3 eye = SceneCamera::Main(Stage::Current())->Owner().Position();
        const Vec3 friendsHead = PlayerNumber(2).Owner().Position() + Up * 1.6f;
        return Ref(&PlayerNumber(1).Place()->Copy(built, Lerp(eye, friendsHead, 0.5f)));
    });
    EXPECT_FALSE(seesName());
    // Another layer must not make the house transparent. Once the house is inactive the name
    // returns, which shows that nothing else had hidden it.
    me.Do([&] { house->SetLayer(Layers::IndexOf("Placeable")); });  // as what players build
    EXPECT_FALSE(seesName());
    me.Do([&] { house->SetActive(false); });
    EXPECT_TRUE(seesName());
}

// Emotes

// The parameter: the dancer is the host.
struct Emoting : testing::TestWithParam<bool> {
    // With account 1 the server plays the dancer itself; with 0 it hosts nobody and the dancer
    // joins as a client. The world is declared first because the two references are taken from it.
    TestWorld world{TestNetwork::Over::Loopback, GetParam() ? 1 : 0};
    TestPeer &dancer = GetParam() ? world.Server : world.Join(1), &watcher = world.Join(2);

    // With the wheel, which is open for a while.
    void Choose(Vec2 way) {
        // The wheel is open as long as M is held, and letting go chooses. The pauses matter: the
        // wheel has to be open before the mouse moves, and the movement has to be seen before the
        // key is released.
        dancer.Do([] { Devices().Press(Key::M); });
        world.Run(0.2f);
        dancer.Do([&] { Devices().MoveMouse(way); });
        world.Run(0.2f);
        dancer.Do([] { Devices().Release(Key::M); });
        world.Run(0.2f);
    }
    bool Emotes(TestPeer& peer) {
        return peer.Do([] { return PlayerNumber(1).Owner().Get<Situation>()->isPlayingAnimation; });
    }
    // Layer 0 moves the whole body and plays the dance; layer 2 plays the wave and the cheer on
    // top of walking and is "Free" otherwise.
    std::string StateOn(TestPeer& peer, int layer) {
        return peer.Do([&] { return std::string(PlayerNumber(1).Owner().Get<Animator>()->CurrentState(layer).Name); });
    }
    // Measured on the dancer's own stage, where his keys take effect first.
    float WalkFor(float seconds) {
        const auto place = [] { return PlaceOf(1); };
        const Vec3 from = dancer.Do(place);
        dancer.Do([] { Devices().Press(Key::S); });
        world.Run(seconds);
        dancer.Do([] { Devices().Release(Key::S); });
        return Distance(dancer.Do(place), from);
    }
};

// Every case runs twice, with the dancer as a client and as the host.
INSTANTIATE_TEST_SUITE_P(, Emoting, testing::Bool());

TEST_P(Emoting, EverybodySeesADanceThatHoldsThePlayer) {
    // To the right lies the dance. While it lasts, a second of walking gets him less than 0.01
    // away; 8 s later it is over on both screens and he walks again.
    Choose({100, 0});
    EXPECT_EQ(StateOn(dancer, 0), "Dance");
    EXPECT_EQ(StateOn(watcher, 0), "Dance");
    EXPECT_LT(WalkFor(1), 0.01f);
    world.Run(8);
    EXPECT_FALSE(Emotes(dancer) || Emotes(watcher));
    EXPECT_EQ(StateOn(watcher, 0), "Idle Walk Run Blend");
    EXPECT_GT(WalkFor(1), 1);
}

TEST_P(Emoting, WhoWavesWalksOnAndTheDeadDoNeither) {
    Choose({0, 100});
    EXPECT_EQ(StateOn(watcher, 2), "Wave");
    EXPECT_GT(WalkFor(1), 1);
    // A dance chosen during the wave replaces it: the upper layer is free again.
    Choose({100, 0});
    EXPECT_EQ(StateOn(watcher, 2), "Free");
    // Enough damage to kill him, which must end the dance on both screens. The dead can't start
    // another one either, but 8 s later he is able to walk.
    world.Server.Do([] { HealthOf(1).TakeDamage(100, AttackType::Gun, "P2"); });
    world.Run(0.2f);
    EXPECT_FALSE(Emotes(dancer) || Emotes(watcher));
    Choose({100, 0});
    EXPECT_FALSE(Emotes(dancer) || Emotes(watcher));
    world.Run(8);
    EXPECT_GT(WalkFor(1), 1);
}

TEST_P(Emoting, NothingIsChosenWithoutPointing) {
    // A movement about 7 long is too short to point at anything, so letting go chooses nothing.
    Choose({5, 5});
    EXPECT_FALSE(Emotes(dancer));
    dancer.Do([] { Devices().Press(MouseButton::Right); });
    world.Run(0.3f);
    Choose({100, 0});
    EXPECT_FALSE(Emotes(dancer)) << "he aims";
    dancer.Do([] { Devices().ReleaseAll(), Devices().ConnectPad(true), Devices().Press(PadButton::RightShoulder); });
    world.Run(0.3f);
    // The stick points left and is back in the middle before the button is released. The cheer
    // must be chosen all the same, because a thumb lets go of the stick first.
    for (const float tilt : {-1.0f, 0.0f}) {
        dancer.Do([&] { Devices().Tilt(PadStick::Right, {tilt, 0}); });
        world.Run(0.1f);
    }
    dancer.Do([] { Devices().Release(PadButton::RightShoulder); });
    world.Run(0.2f);
    EXPECT_EQ(StateOn(watcher, 2), "Cheer");
}

// Levels

TEST(Levels, NeedMoreAndMore) {
    Stage stage;
    ExperienceManager& manager = stage.Create("Player").Add<ExperienceManager>();
    // The steps grow: 83, then 91 up to 174, 102 up to 276, 112 up to 388. At level 1000 the
    // formula would leave the range of the integer, so the result has to stop at INT32_MAX.
    for (const auto& [level, xp] :
         {std::pair(0, 0), {1, 83}, {2, 174}, {3, 276}, {4, 388}, {5, 512}, {10, 1358}, {1000, INT32_MAX}}) {
        manager.currentLevel = level;
        EXPECT_EQ(manager.CalculateRequiredXp(), xp) << level;
    }
}

TEST(Levels, RiseWithWhatTheServerCounts) {
    TestWorld world;
    TestPeer& me = world.Join(5);  // with 50 points
    const auto expect = [&](int level, std::string_view text) {
        const ExperienceBar& bar = *Stage::Current().FindFirst<ExperienceBar>();
        EXPECT_EQ(PlayerNumber(5).Owner().Get<ExperienceManager>()->currentLevel, level);
        EXPECT_EQ(bar.currentXPText->text, text);
    };
    me.Do([&] { expect(1, "50 / 83"); });
    // Called on the client, these 1000 points must count for nothing. Only the server's call does:
    // it brings 55, from 50 to 105, which passes the 83 of level 1 and leaves 174 as the next
    // goal.
    me.Do([] { PlayerNumber(5).Owner().Get<ExperienceManager>()->GainExperienceFlatRate(1000); });
    world.Server.Do([] { PlayerNumber(5).Owner().Get<ExperienceManager>()->GainExperienceScalable(50, 0); });
    world.Run(0.2f);
    me.Do([&] { expect(2, "105 / 174"); });
    const auto fills = [&] {
        return me.Do([] {
            const ExperienceBar& bar = *Stage::Current().FindFirst<ExperienceBar>();
            return Vec2(bar.frontXPBar->fill, bar.backXPBar->fill);
        });
    };
    // The back bar shows the new value at once, 105 / 174 or about 0.603, while the front one
    // starts again from 0 after the new level and takes some seconds to catch up.
    EXPECT_TRUE(fills().x == 0 && fills().y > 0.6f);
    world.Run(7);
    EXPECT_NEAR(fills().x, fills().y, 0.01f);
}

// Lies

void SayOfEmotes(BarePlayer& liar, uint32_t player, std::string_view command, std::string_view trigger, bool isOnlyUpperBody) {
    // Names the component and the method by number and hash, as the game does on the wire, but
    // skips whatever the wheel would check before it sends.
    liar.Command(player, ComponentNumber<EmoteWheel>(), FunctionHash("EmoteWheel", command), std::string(trigger),
                 isOnlyUpperBody);
}

TEST(Liar, HarmsNobodyButItself) {
    // Sums up one player in a line of text: pets, points, level and emote. A lie that changes any
    // of these for somebody else shows up as a different text.
    const auto stateOf = [](int id) {
        const Situation& now = *PlayerNumber(id).Owner().Get<Situation>();
        return fmt::format("{} pets, {} points, level {}, emotes {}", Pets().size(), *PlayerNumber(id).experiencePoints,
                           PlayerNumber(id).Owner().Get<ExperienceManager>()->currentLevel, now.isPlayingAnimation);
    };
    const auto emote = [](std::string_view trigger, bool isOnlyUpperBody) {
        // Captures by value, as the returned function is run after this call has ended. The
        // command is sent for the liar itself, for a neighbour and for a player elsewhere.
        return [=](BarePlayer& liar, const Known& known) {
            for (const uint32_t player : {liar.Player, known.Neighbour, known.Foreigner})
                SayOfEmotes(liar, player, "CmdPlayEmote", trigger, isOnlyUpperBody);
        };
    };
    // The emotes among them are ones an honest wheel doesn't send: for others, with "Hit" as the
    // trigger, or the dance for the upper body only. The rest call a method meant for clients,
    // move an item to where pets belong, or order a pet directly.
    const Lie lies[] = {
        {"has others dance", emote("Dance", false)},
        {"is hit", emote("Hit", true)},
        {"dances with its arms", emote("Dance", true)},
        {"calls past the server",
         [](BarePlayer& liar, const Known&) { SayOfEmotes(liar, liar.Player, "RpcPlayEmote", "Dance", false); }, true},
        {"puts a weapon where pets are",
         [](BarePlayer& liar, const Known&) { SayOfThings(liar, liar.Player, "CmdSwapInventoryInventory", 0, 3); }},
        {"makes a pet",
         [](BarePlayer& liar, const Known&) {
             liar.Command(liar.Player, ComponentNumber<CompanionManager>(),
                          FunctionHash("CompanionManager", "CmdInstantiateCompanion"), liar.Player, std::string("P1"),
                          std::string("Dog"), true, liar.Position, Identity);
         },
         true},
    };
    ExpectHarmless(lies, stateOf);
}

// Set before the tests run, and in doing so adds a well-formed wave to the messages the fuzzer
// draws on. Mutations of a valid command get further into the server than random bytes would.
const bool isEmoting = [] {
    WorldFuzzer::MoreMessages.emplace_back([](const BarePlayer& client, RandomGenerator&) {
        NetWriter body;
        body.Write(std::string("Wave"), true);
        return Pack(client.CommandFor(client.Player, ComponentNumber<EmoteWheel>(), FunctionHash("EmoteWheel", "CmdPlayEmote"),
                                      body.View()));
    });
    return true;
}();

TEST(Liar, CannotHarmByMutationsOfEmotes) {
    ASSERT_TRUE(isEmoting);
    WorldFuzzer fuzzer(3);
    for (int frame = 0; frame < 200; ++frame) fuzzer.Frame();
    fuzzer.Finish();
}

}  // namespace
}  // namespace game
