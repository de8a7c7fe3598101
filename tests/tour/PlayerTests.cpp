// A player of the open world, where several rooms lay hands on him.
#include "engine/animation/Animator.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/script/Script.h"
#include "game/bots/PlayerAI.h"
#include "game/combat/ManageTPController.h"
#include "game/online/MSClient.h"
#include "game/online/link/MasterLink.h"
#include "game/rig/Aim.h"
#include "tests/game/online/TestMaster.h"
#include "tests/game/vehicles/Garage.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(TourOfAPlayer, WhoRidesSitsStillAndHasHisWeaponBackAfterwards) {
    TestWorld world;
    TestPeer &ann = world.Join(1), &bob = world.Join(2);
    const auto expect = [&](bool isRiding) {
        for (TestPeer* peer : {&ann, &bob}) {
            peer->Do([&] {
                const SceneObject& figure = PlayerNumber(1).Owner();
                EXPECT_EQ(figure.Get<Aim>()->Weapon() == nullptr, isRiding);
                EXPECT_LT(figure.Get<Animator>()->GetFloat("Speed"), 0.1f);
            });
        }
        ann.Do([&] {
            EXPECT_EQ(ManageTPController::GetVehicleCamera()->Enabled(), isRiding);
            EXPECT_EQ(ManageTPController::GetPlayerCamera()->Enabled(), !isRiding);
        });
    };
    expect(false);
    world.Server.Do([] { PutAtDoor(1); });
    ann.Do([] { AskFor(); });
    world.Run(3);
    ann.Do([] { Input::Current().Press(Key::W); });
    world.Run(1.5f);
    ann.Do([] { EXPECT_GT(Length(Car().Owner().Get<RigidBody>()->Velocity()), 2); });
    expect(true);
    ann.Do([] {
        Input::Current().Release(Key::W);
        Input::Current().Press(MouseButton::Right);
    });
    world.Run(3);
    ann.Do([] {
        Input::Current().Release(MouseButton::Right);
        Input::Current().Press(Key::E);
    });
    world.Run(3);
    expect(false);
}

TEST(TourOfAPlayer, WhoseTokenIsWrongReadsThatAndIsBackAtTheList) {
    const LogCapture log;
    TestMaster master;
    TestPeer &server = master.Add("Server"), &anna = master.Add("Anna");
    server.Do([&] {
        *MasterLink::Wanted = {master.Address, SecretOfGameServers};
        Stage::Current().LoadScene("Scenes/OpenWorld");
        Manager().listenAddress = "127.0.0.1";
        Manager().port = 0;
        Manager().StartServer();
    });
    anna.Do([&] {
        *MSClient::Master = master.Address;
        Stage::Current().LoadScene("Scenes/OpenWorld");
    });
    const auto play = [&](std::string_view lines) {
        anna.Do([&] { EXPECT_TRUE(Script("test", lines).Run([&] { master.Frame(); })) << log.Lines().back().Text; });
    };
    play(R"(
        click "New account"
        type "Name" "Anna"
        type "Mail" "anna@example.org"
        type "Password" "secret1"
        click "Sign up"
        see "Choose a world")");
    anna.Do([] { *CustomNetAuthenticator::local_token += "?"; });
    play(R"(
        click "Quick join"
        see "The connection has ended"
        click "Close"
        see "Choose a world")");
}

TEST(TourOfAPlayer, MeetsBotsWhoMoveOnlyOnceTheCityCanBeWalked) {
    TestWorld world;
    world.Join(1);
    std::map<const PlayerAI*, Vec3> places;
    std::map<bool, float> ways;  // how far one was from its first place, before and after
    for (int frame = 0; frame < 60 * 8; ++frame) {
        world.Frame();
        world.Server.Do([&] {
            const NetworkPlace& place = *PlayerNumber(1).Place();
            float& farthest = ways[place.FindAll<NavMeshSurface>().front()->IsBuilt()];
            for (const PlayerAI* bot : place.FindAll<PlayerAI>()) {
                const Vec3 here = Flat(bot->Owner().Position());
                if (bot->isSetAsAi) farthest = std::max(farthest, Distance(places.try_emplace(bot, here).first->second, here));
            }
        });
    }
    EXPECT_TRUE(ways.contains(false) && ways[false] < 0.01f) << ways[false];
    EXPECT_GT(ways[true], 5);
}

TEST(TourOfAPlayer, LeavesNothingOfItsWorldOnTheServer) {
    TestWorld world;
    size_t left = 0;
    for (int visit = 0; visit < 2; ++visit) {
        world.AddBare(Request{TokenOf(1), "Alpha"});
        world.Run(3);  // civilians, bots and cars come too
        EXPECT_TRUE(world.Server.Do([] { return NetPlayer::onlinePlayers->contains(1); }));
        world.DismissBare();
        world.Run(0.1f);
        size_t living = 0;
        for (const TypeInfo* type : TypeInfo::All()) living += type->Living->size();
        const size_t before = std::exchange(left, living);
        EXPECT_TRUE(visit == 0 || left == before) << before << ", " << left;
    }
}

}  // namespace
}  // namespace game
