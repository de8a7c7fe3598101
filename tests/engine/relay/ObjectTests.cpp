/*
 * Follows objects that players create in a room, from their creation through moves and changes of
 * owner to their end. A box carries its first value in X, so a list of X values tells which boxes
 * a peer has, where they stand and in which order they came. Changes are made inside one peer,
 * some frames are run, and the other peers are compared. Late joiners show what the service itself
 * remembers.
 */
#include "engine/base/Log.h"
#include "tests/engine/relay/BareRoomClient.h"
#include "tests/engine/relay/CrateGame.h"

#include <gmock/gmock.h>

namespace engine {
namespace {

using namespace relay;
using testing::ElementsAre;
using testing::IsEmpty;

// testing::Test has a Run of its own, so the game's must be named to be found. Ann joins before
// Ben and is therefore the master client.
struct RoomObjects : testing::Test, CrateGame {
    using CrateGame::Run;
    TestPeer &ann = Join("Ann"), &ben = Join("Ben");

    // Gives 0 when nothing was made, as when a player who is not the master asks for a room
    // object.
    static int32_t MakeBox(int x) { return RoomView::IdOf(RoomClient::Instantiate("Box", Right, Identity, {x})); }
    static int32_t MakeRoomBox(int x) { return RoomView::IdOf(RoomClient::InstantiateRoomObject("Box", Up, Identity, {x})); }
    // Where the boxes are, in the order in which they were made here.
    static std::vector<int> Boxes(TestPeer& peer) {
        return peer.Do([] {
            std::vector<int> all;
            for (const Crate* crate : Stage::Current().FindAll<Crate>()) {
                // Leaves out the shared crate that each peer has from the beginning, which is
                // named "Crate".
                if (crate->Name() == "Box") all.push_back(crate->X);
            }
            return all;
        });
    }
};

TEST_F(RoomObjects, AreMadeForAllAndForWhoComesLater) {
    const int32_t id = ben.Do([] {
        const int32_t box = MakeBox(5);
        // Called before the creation has reached anybody. Cem, who joins later, must get both, and
        // the box before the call.
        Ref(RoomClient::FindView(box))->Call<&Crate::Push>(RoomTarget::OthersBuffered, 7, nullptr);
        return box;
    });
    EXPECT_EQ(ben.Do([] { return MakeRoomBox(1); }), 0);  // the master client's affair
    // No frame has run since Ben made his box, so Ann's own comes first on her stage, and the
    // lists below start with 6.
    ann.Do([] { MakeRoomBox(6); });
    Run(0.2f);
    TestPeer& cem = Join("Cem");
    for (TestPeer* peer : {&ann, &cem}) {
        EXPECT_THAT(Read(*peer), testing::Contains("Ben pushes by 7 for nobody"));
        peer->Do([&] {
            EXPECT_EQ(RoomClient::FindView(id)->OwnerPlayer()->NickName(), "Ben");
            EXPECT_EQ(RoomView::ObjectOf(id)->Position(), Right);
            RoomClient::Destroy(*RoomView::ObjectOf(id));  // only Ben can
        });
    }
    // Ben's box was made at 5. That the others see 8 shows that his states arrive, and that their
    // Destroy had no effect.
    ben.Do([&] { Crate::At(id).X = 8; });
    Run(0.2f);
    EXPECT_THAT(Boxes(ann), ElementsAre(6, 8));
    EXPECT_THAT(Boxes(cem), ElementsAre(6, 8));

    ben.Do([&] { RoomClient::Destroy(*RoomView::ObjectOf(id)); });
    Run(0.2f);
    // Dan joins before the first check, and must not be told of a box that is gone.
    for (TestPeer* peer : {&ann, &ben, &cem, &Join("Dan")}) EXPECT_THAT(Boxes(*peer), ElementsAre(6));
}

TEST_F(RoomObjects, GoWithTheirPlayerWhileThoseOfTheRoomGetANewMaster) {
    TestPeer& cem = Join("Cem");
    const int32_t rooms = ann.Do([] {
        MakeBox(1);
        return MakeRoomBox(2);
    });
    ben.Do([] { MakeBox(3); });
    Run(0.2f);
    EXPECT_THAT(Boxes(cem), ElementsAre(1, 2, 3));
    // Six seconds without a frame of Ann's, so her line falls silent without a goodbye.
    for (int frame = 0; frame < 6 * 60; ++frame) {  // Ann's game has been killed
        for (TestPeer* peer : {&service, &ben, &cem}) peer->Frame();
    }
    // Ann's own box 1 went with her. Box 2 belongs to the room and passes to Ben, the next master.
    EXPECT_THAT(Boxes(cem), ElementsAre(2, 3));
    ben.Do([&] {
        EXPECT_TRUE(RoomClient::FindView(rooms)->IsMine());
        Crate::At(rooms).X = 4;
        // The new master must not hand out an id that Ann's room box still has.
        EXPECT_NE(MakeRoomBox(5), rooms);
    });
    for (int frame = 0; frame < 20; ++frame) {
        for (TestPeer* peer : {&service, &ben, &cem}) peer->Frame();
    }
    // Moving a box does not change its place in the list: 2 became 4, then come Ben's 3 and the
    // new 5.
    EXPECT_THAT(Boxes(cem), ElementsAre(4, 3, 5));
    Run(1);
    EXPECT_THAT(Boxes(ann), IsEmpty());  // she has noticed
    ben.Do([] { RoomClient::LeaveRoom(); });
    Run(0.2f);
    EXPECT_THAT(Boxes(ben), IsEmpty());
    EXPECT_THAT(Boxes(cem), ElementsAre(4, 5));
    // Cem leads now, so removing the object on his stage removes it for the room. Dan, who comes
    // afterwards, gets just the 5.
    cem.Do([&] { DestroyNow(RoomView::ObjectOf(rooms)); });  // as a scene does that is unloaded
    Run(0.2f);
    EXPECT_THAT(Boxes(Join("Dan")), ElementsAre(5));
}

TEST_F(RoomObjects, AreNothingForLiars) {
    const LogCapture log;
    TestPeer& den = Add("Eve");
    std::optional<BareRoomClient> eve;
    const auto play = [&](float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) {
            Frame();
            den.Do([&] { eve->Line.Receive(), eve->Line.Flush(); });
        }
    };
    // Each call is a new visit. An empty result means that the connection stayed open.
    const auto lie = [&](const std::function<void()>& says) {
        den.Do([&] {
            eve.emplace("Dock");
            eve->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        });
        play(0.3f);
        den.Do(says);
        play(0.3f);
        return eve->ClosedFor.value_or("");
    };
    const int32_t box = ann.Do([] { return MakeRoomBox(1); });
    // Must be called once Eve has joined, as her number is part of the id.
    const auto own = [&](int number) { return eve->Number * ViewsOfAPlayer + number; };
    EXPECT_EQ(lie([&] {
                  // A template that is not listed, three ids outside her range, two objects of
                  // others, and one id twice. All that remains is a single box.
                  eve->Say(CreateMessage{.View = own(1), .Template = "Bomb"});
                  eve->Say(CreateMessage{.View = 2500, .Template = "Box"});
                  eve->Say(CreateMessage{.View = 20, .Template = "Box"});
                  eve->Say(CreateMessage{.View = -1, .Template = "Box"});
                  eve->Say(DestroyMessage{box});
                  eve->Say(DestroyMessage{Shared});
                  eve->Say(CreateMessage{.View = own(2), .Template = "Box"});
                  eve->Say(CreateMessage{.View = own(2), .Template = "Box"});
              }),
              "");
    // Eve's box has no first value and stands at 0.
    EXPECT_THAT(Boxes(ben), ElementsAre(1, 0));
    EXPECT_TRUE(log.Contains("the settings list no such template"));
    EXPECT_THAT(lie([&] { eve->Say(CreateMessage{.View = own(1), .Template = "Box", .Data = {std::string(500, 'a')}}); }),
                testing::HasSubstr("takes too much"));
    EXPECT_THAT(lie([&] {
                    for (int i = 1; i <= 201; ++i) eve->Say(CreateMessage{.View = own(i), .Template = "Box"});
                }),
                testing::HasSubstr("too many objects"));
    // Her boxes went with her connection, also those she made before she was thrown out.
    EXPECT_THAT(Boxes(ben), ElementsAre(1));
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
    den.Do([&] { eve.reset(); });
}

TEST(RoomObjectsOffline, AreMadeHere) {
    CrateGame game;
    game.Come("Ann").Do([] {
        RoomClient::StartOffline(&CrateGame::Settings());
        // Offline the player is his own master, so a room object may be made, and ids are given as
        // in a real room.
        EXPECT_GT(RoomObjects::MakeRoomBox(1), 0);
        EXPECT_GT(RoomObjects::MakeBox(2), 1000);
        RoomClient::Disconnect();
        // Without a room nothing is made, and the two boxes from before are gone as well.
        EXPECT_EQ(RoomClient::Instantiate("Box", Zero), nullptr);
        EXPECT_EQ(Stage::Current().Find("Box"), nullptr);
    });
}

}  // namespace
}  // namespace engine
