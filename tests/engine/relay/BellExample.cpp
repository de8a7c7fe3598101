#include "engine/relay/RoomCalls.h"
#include "tests/engine/relay/TestRooms.h"

#include <gtest/gtest.h>

namespace engine {

// Who enters the room pulls the rope. The master client decides how often it rings, and moves it.
struct Bell : Component, RoomCallbacks, RoomStream {
    int Rings = 0;
    float Swing = 0;

    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    void OnConnectedToMaster() override { RoomClient::JoinOrCreateRoom("Tower", {.MaxPlayers = 8}); }
    void OnJoinedRoom() override { View().Call<&Bell::Pull>(RoomTarget::MasterClient, 2); }

    void Pull(int times) {  // on the master client, who believes nothing
        if (times < 1 || times > 3) return;
        Swing = 0.5f;
        View().Call<&Bell::Ring>(RoomTarget::All, times);
    }
    void Ring(int times, const RoomMessage& message) {
        if (message.Sender.IsMasterClient()) Rings += times;
    }
    void WriteState(NetWriter& out) override { out.Write(Swing); }                      // of the view's owner
    void ReadState(NetReader& in, const RoomMessage&) override { in.ReadInto(Swing); }  // of all others

    RoomView& View() const { return *Ref(Owner().Get<RoomView>()); }
};
COMPONENT(Bell) {}
ROOM_CALLS(Bell) {
    calls.Add<&Bell::Pull>();
    calls.Add<&Bell::Ring>();
}

TEST(Bell, IsHeardByAll) {
    TestRooms rooms;
    rooms.Serve();
    TestPeer &ann = rooms.AddPlayer("Ann"), &ben = rooms.AddPlayer("Ben", {.Delay = 0.1f, .Loss = 0.02f});
    for (TestPeer* peer : {&ann, &ben}) {
        peer->Do([] {
            SceneObject& object = Stage::Current().Create("Bell");
            object.Add<RoomView>().SetId(1);  // a scene's file says "sceneId 1" instead
            object.Get<RoomView>()->AddStream(object.Add<Bell>());
            RoomClient::Connect(RoomServiceSettings());
        });
        rooms.Run(1.5f);
    }
    ann.Do([] { EXPECT_EQ(Stage::Current().FindFirst<Bell>()->Rings, 4); });
    ben.Do([] {
        EXPECT_EQ(Stage::Current().FindFirst<Bell>()->Rings, 2);
        EXPECT_EQ(Stage::Current().FindFirst<Bell>()->Swing, 0.5f);
    });
}

}  // namespace engine
