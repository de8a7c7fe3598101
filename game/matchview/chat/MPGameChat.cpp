#include "game/matchview/chat/MPGameChat.h"

#include "engine/input/KeyNames.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/character/EventBus.h"
#include "game/match/Gameplay.h"
#include "game/match/MPPlayer.h"
#include "game/matchview/chat/MPChatInput.h"
#include "game/screens/PlayerText.h"

namespace game {

COMPONENT(MPGameChat) {
    field("allowedChannel", &MPGameChat::allowedChannel).Help("Whose lines are shown");
    field("forbiddenWords", &MPGameChat::forbiddenWords).Help("Lines with one of them are not shown");
}
ROOM_CALLS(MPGameChat) { calls.Add<&MPGameChat::AddChatMessage>(); }

MPGameChat* MPGameChat::Instance() { return Stage::Current().FindFirst<MPGameChat>(/*includeInactive=*/true); }

void MPGameChat::OnCreate() {
    EventBus::Listen(*this, "ChatMessage",
                     [this](const std::string& message, bool broadcast) { AddMessage(message, broadcast); });
    EventBus::Listen(*this, "OnJoinedRoom", [this] {
        constexpr float Delay = 1;  // s
        CallLater(*this, Delay, [] { MPDebug::Log(WithKeysInHand("Press {ENTER|Left} to CHAT")); });
    });
}

void MPGameChat::AddMessage(const std::string& message, bool broadcast) {
    if (broadcast && !Enabled()) return MPDebug::Log("Nobody can speak in this match.");
    if (broadcast && RoomClient::State() == RoomClientState::Joined)
        return Ref(Owner().Get<RoomView>())->Call<&MPGameChat::AddChatMessage>(RoomTarget::AllBuffered, message);
    EventBus::Raise("OnGetMessage", message, broadcast ? MPChatInput::MessageType::Player : MPChatInput::MessageType::Debug,
                    /*global=*/false);
}

// Nobody speaks in another one's name.
void MPGameChat::AddChatMessage(const std::string& message, const RoomMessage& info) {
    if (!Enabled()) return;
    const RoomPlayer& sender = info.Sender;
    const bool isNamed = message.starts_with(sender.NickName() + ": ");
    const std::string line =
        AsChatLine(isNamed ? message : MPPlayer::GetName(sender) + ": " + message, MPChatInput::MostLetters);
    // A newcomer gets all earlier lines at once.
    if (!sender.IsLocal() && !rate_.Take(std::to_string(sender.ActorNumber()), info.SentAt)) return;
    if (!IsMessageClean(sender.ActorNumber(), line)) return;
    EventBus::Raise("OnGetMessage", line,
                    sender.IsLocal() ? MPChatInput::MessageType::Player : MPChatInput::MessageType::Remote,
                    /*global=*/false);
}

bool MPGameChat::IsMessageClean(int32_t senderId, std::string_view message) const {
    if (std::ranges::find(mutedPlayers, senderId) != mutedPlayers.end()) return false;
    for (const std::string& word : forbiddenWords) {
        if (message.find(word) != std::string_view::npos) return false;
    }
    const MPPlayer *sender = MPPlayer::Get(senderId), *local = MPLocalPlayer::Instance();
    if (!*Gameplay::IsMultiplayer || !sender || !local || allowedChannel == AllowedChannels::All) return true;
    const bool isEnemy = sender->TeamNumber() != local->TeamNumber();
    if (!isEnemy && (allowedChannel == AllowedChannels::Team || sender->SquadNumber == local->SquadNumber)) return true;
    MPDebug::Log(isEnemy ? "Message from enemy team has been hidden!" : "Message from another squad has been hidden!");
    return false;
}

}  // namespace game
