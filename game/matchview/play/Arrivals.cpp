// Which players come and leave, among the news of the MPKillFeed beside it. A match says so in its chat.
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "game/match/MPPlayer.h"
#include "game/matchview/play/MPKillFeed.h"

namespace game {

struct Arrivals final : Component, RoomCallbacks {
    void OnEnable() override { ListenToRooms(*this); }
    void OnDisable() override { StopListening(); }
    void OnPlayerEnteredRoom(RoomPlayer& player) override { Tell(player, "joined the game"); }
    void OnPlayerLeftRoom(RoomPlayer& player) override { Tell(player, "left the game"); }

    void Tell(const RoomPlayer& player, std::string_view what) const {
        Ref(Owner().Get<MPKillFeed>())->Tell(fmt::format("{} {}", MPPlayer::GetName(player), what));
    }
};
COMPONENT(Arrivals) {}

}  // namespace game
