#include "game/matchview/chat/MPChatConnection.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/relay/RoomServiceSettings.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/MPConnection.h"
#include "game/matchview/chat/MPChatInput.h"
#include "game/screens/PlayerText.h"

namespace game {

COMPONENT(MPChatConnection) {
    field("logOnTimeOut", &MPChatConnection::logOnTimeOut).Range(1, 3600).Unit("s").Help("For one attempt to connect");
    field("maxConnectionAttempts", &MPChatConnection::maxConnectionAttempts).Range(0, 1000).Help("0: it never gives up");
}

namespace {

constexpr std::string_view Invitation = "pwfReq/", Acceptance = "pwfAcc/", Refusal = "pwfDec/", Start = "StartMatch";
constexpr double LongestThought = 20;  // s, about an invitation

}  // namespace

MPChatConnection* MPChatConnection::Instance() { return Stage::Current().FindFirst<MPChatConnection>(); }

// The connection

void MPChatConnection::OnCreate() {
    EventBus::Listen(*this, "OnConnected", [this] { Connect(); });
    EventBus::Listen(*this, "OnSetPlayerName", [this](const std::string&) { GiveNameSoon(); });
    client_.OnConnected.Add(this, [this] { client_.Subscribe({FriendsChannel, GlobalChannel}); });
    client_.OnState.Add(this, [this](ChatState state) {
        if (state == ChatState::Disconnected) channelCount_ = 0;
    });
    client_.OnSubscribed.Add(this, [this](const std::vector<std::string>& channels) {
        channelCount_ += static_cast<int>(channels.size());
        if (!IsReady()) return;
        nextName_ = 0;
        for (const Waiting& message : std::exchange(waiting_, {})) Say(message);
        OnReady();
    });
    client_.OnUnsubscribed.Add(this, [this](const std::vector<std::string>&) { --channelCount_; });
    client_.OnMessage.Add(this,
                          [this](const auto& channel, const auto& sender, const auto& text) { Hear(channel, sender, text); });
    client_.OnPrivateMessage.Add(this, [this](const auto& sender, const auto& text) { HearPrivate(sender, text); });
    client_.OnRefused.Add(this, [](const std::string& why) {
        EventBus::Raise("OnGetMessage", why, MPChatInput::MessageType::Debug, /*global=*/true);
    });
}

void MPChatConnection::Connect() {
    const MPConnection* rooms = MPConnection::Instance();
    if (client_.CanChat() || timeOut_.Running() || !rooms || !rooms->service) return;
    if (rooms->service->chatId.empty()) return Log::Error("App Chat ID needs to be entered!");
    stayConnected_ = true;
    timeOut_ = CallLaterInRealTime(*this, logOnTimeOut, [this] { EndAttempt(); });
    client_.Connect(*rooms->service);
}

void MPChatConnection::Disconnect() {
    if (IsReady()) client_.Publish(FriendsChannel, "");
    stayConnected_ = false;
    timeOut_.Stop();
    client_.Disconnect();
}

void MPChatConnection::EndAttempt() {
    timeOut_.Stop();
    if (++attempts_ < maxConnectionAttempts || maxConnectionAttempts == 0) {
        Log::Information("Chat -Retrying ({}) ...", attempts_);
        client_.Disconnect();
        return Connect();
    }
    Log::Information("Chat -Failed to connect (tried {} times).", attempts_);
    attempts_ = 0;
    Disconnect();
}

void MPChatConnection::OnFrame() {
    client_.Service();
    if (client_.CanChat()) {
        timeOut_.Stop();
        attempts_ = 0;
        GiveName();
    } else if (stayConnected_) {
        Connect();  // at once after a loss, and then whenever an attempt has taken too long
    }
}

// What is said

void MPChatConnection::Send(const std::string& message, const std::string& channel) { Say({message, channel, {}}); }

void MPChatConnection::Say(const Waiting& message) {
    constexpr size_t MostWaiting = 20;
    if (!IsReady()) {
        if (std::ranges::find(waiting_, message) == waiting_.end() && waiting_.size() < MostWaiting)
            waiting_.push_back(message);
    } else if (message.UserId.empty()) {
        client_.Publish(message.Channel, message.Text);
    } else {
        client_.SendPrivate(message.UserId, message.Text);
    }
}

void MPChatConnection::Hear(const std::string& channel, const std::string& sender, const std::string& text) {
    const bool isOwn = sender == RoomClient::UserId();
    if (channel == FriendsChannel && !isOwn) NoteUser(sender, text);
    if (channel != GlobalChannel) return;
    if (!isOwn) NoteUser(sender, text.substr(0, text.find(": ")));
    EventBus::Raise("OnGetMessage", text, isOwn ? MPChatInput::MessageType::Player : MPChatInput::MessageType::Remote,
                    /*global=*/true);
}

// Who is known keeps his place in the list, where a hand may be on its way to him.
void MPChatConnection::NoteUser(const std::string& id, const std::string& name) {
    const ChatUser user{id, AsName(name), Uptime()};
    if (user.Name.empty()) return void(std::erase_if(users_, [&](const ChatUser& one) { return one.Id == id; }));
    const auto known = std::ranges::find(users_, id, &ChatUser::Id);
    if (known != users_.end()) return void(*known = user);
    if (users_.size() >= MostUsers) return;
    users_.push_back(user);
    GiveNameSoon();
}

void MPChatConnection::GiveNameSoon() {
    constexpr double Moment = 0.5, LeastPause = 5;  // s
    nextName_ = std::min(nextName_, std::max(Uptime() + Moment, lastName_ + LeastPause));
}

// The more are there, the more hear each name.
double MPChatConnection::TimeBetweenNames() const { return 15 + static_cast<double>(users_.size()); }

void MPChatConnection::GiveName() {
    const double now = Uptime();
    std::erase_if(users_, [&](const ChatUser& user) { return now > user.HeardAt + 3 * TimeBetweenNames(); });
    const MPConnection* rooms = MPConnection::Instance();
    if (!IsReady() || !rooms || now < nextName_) return;
    lastName_ = now;
    nextName_ = now + TimeBetweenNames();
    client_.Publish(FriendsChannel, rooms->NickName());
}

ChatUser MPChatConnection::UserCalled(const std::string& id) const {
    const auto known = std::ranges::find(users_, id, &ChatUser::Id);
    return known != users_.end() && !known->Name.empty() ? *known : ChatUser{id, "Somebody"};
}

// Playing together

void MPChatConnection::SendPWFRequestTo(const std::string& userId) {
    if (userId.empty()) return;
    invited_ = userId;
    invitedAt_ = Uptime();
    const MPConnection* rooms = MPConnection::Instance();
    if (rooms) Send(rooms->NickName(), FriendsChannel);  // so that the other one sees who asks
    Say({std::string(Invitation) + userId, {}, userId});
}

bool MPChatConnection::AwaitsAnswerOf(const std::string& userId) const {
    return !userId.empty() && userId == invited_ && Uptime() < invitedAt_ + LongestThought;
}

void MPChatConnection::Answer(bool comes) {
    if (invitedBy_.empty()) return;
    const std::string asker = std::exchange(invitedBy_, {});
    if (comes) {
        constexpr float LongestWait = 10;  // s
        acceptedFrom_ = asker;
        waitForStart_ = CallLaterInRealTime(*this, LongestWait, [this] { MissMatch(); });
    }
    Say({std::string(comes ? Acceptance : Refusal) + RoomClient::UserId(), {}, asker});
}

void MPChatConnection::MissMatch() {
    waitForStart_.Stop();
    OnMissed(UserCalled(std::exchange(acceptedFrom_, {})));
}

void MPChatConnection::HearPrivate(const std::string& sender, const std::string& text) {
    const std::string& self = RoomClient::UserId();
    MPConnection* rooms = MPConnection::Instance();
    if (sender == self || !rooms) return;  // one's own come back, too
    if (text == std::string(Invitation) + self) {
        // Nobody is asked the same twice, or by somebody else while he reads.
        const bool isBusy = sender == invitedBy_ || (!invitedBy_.empty() && Uptime() < invitedByAt_ + LongestThought);
        if (std::exchange(blockChallenge, false) || isBusy) return;
        invitedBy_ = sender;
        invitedByAt_ = Uptime();
        OnInvited(UserCalled(sender));
    } else if (text == Start && sender == acceptedFrom_) {
        acceptedFrom_.clear();
        waitForStart_.Stop();
        rooms->LeaveRoomAndGoToMenu();
        rooms->TryPlayWithFriends({sender, self});
    } else if (text == std::string(Acceptance) + sender || text == std::string(Refusal) + sender) {
        HearAnswer(sender, /*comes=*/text.starts_with(Acceptance));
    }
}

// Meanwhile another one may have been asked, or a match been entered.
void MPChatConnection::HearAnswer(const std::string& sender, bool comes) {
    const std::string& self = RoomClient::UserId();
    MPConnection& rooms = *Ref(MPConnection::Instance());
    if (!comes && sender == acceptedFrom_) return MissMatch();
    const bool isAwaited = sender == invited_, isFree = !RoomClient::CurrentRoom() && !rooms.IsLookingForRoom();
    if (isAwaited) invited_.clear();
    if (comes && !(isAwaited && isFree)) return Say({std::string(Refusal) + self, {}, sender});
    if (!isAwaited) return;
    OnAnswered(UserCalled(sender), comes);
    if (!comes) return;
    Say({std::string(Start), {}, sender});
    rooms.TryPlayWithFriends({self, sender});
}

}  // namespace game
