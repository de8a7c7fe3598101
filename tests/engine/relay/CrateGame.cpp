/*
 * Brings a peer as far as a test needs it: connected, or in the room "Dock". Diary and shared
 * crate are put on the peer's stage before it connects, so a diary is there to note the first
 * callback. The settings list the template "Box", from which players create further crates by
 * name.
 */
#include "tests/engine/relay/CrateGame.h"

#include "engine/net/Loopback.h"
#include "engine/relay/RoomCalls.h"

namespace engine {

COMPONENT(Diary) {}
COMPONENT(Crate) {}
ROOM_CALLS(Crate) {
    calls.Add<&Crate::Push>();
    calls.Add<&Crate::Burn>();
}

void Crate::OnCreate() {
    const RoomView* view = Owner().Get<RoomView>();
    // X stays 0 without a view or without a first value. A box that is created with {5} starts at
    // X = 5.
    if (view) X = view->CreationValue<int32_t>(0).value_or(0);
}

Crate& Crate::Make(int32_t id) {
    SceneObject& object = Stage::Current().Create("Crate");
    Crate& crate = object.Add<Crate>();
    object.Add<RoomView>().SetId(id);
    object.Get<RoomView>()->FindStreams();
    return crate;
}

Crate& Crate::At(int32_t id) { return *Ref(Ref(RoomClient::FindView(id))->Owner().Get<Crate>()); }

RoomServiceSettings& CrateGame::Settings() {
    auto& settings = Assets::Create<RoomServiceSettings>("Rooms");
    settings.applicationId = settings.chatId = "crates";
    SceneObject& box = Stage::Current().CreateTemplate("Box");
    box.Add<Crate>();
    box.Add<RoomView>();
    settings.templates = {box};
    return settings;
}

TestPeer& CrateGame::Come(const std::string& name, const LinkConditions& line, const std::string& dataFolder) {
    TestPeer& peer = AddPlayer(name, line, dataFolder);
    peer.Do([&] {
        Assets::SetRoot("tests/engine/relay/content");
        // Comes before Connect, so that the connection is made from this address.
        if (!NextAddress.empty()) Loopback::OwnAddress() = NextAddress;
        Stage::Current().Keep(Stage::Current().Create("Diary").Add<Diary>().Owner());
        Crate::Make(Shared);
        RoomClient::SetNickName(name);
        RoomClient::Connect(Settings());
    });
    Run(1);
    return peer;
}

TestPeer& CrateGame::Join(const std::string& name, const LinkConditions& line, const std::string& dataFolder) {
    TestPeer& peer = Come(name, line, dataFolder);
    peer.Do([] { RoomClient::JoinOrCreateRoom("Dock", {}); });
    Run(1);
    return peer;
}

}  // namespace engine
