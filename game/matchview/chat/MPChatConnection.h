#pragma once

#include "engine/relay/ChatClient.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Tween.h"
#include "game/Game.h"

#include <cmath>
#include <deque>

namespace game {

// Somebody whom one can invite: seen on the channels, under a name of their own choice.
struct ChatUser {
    std::string Id, Name;
    double HeardAt = 0;  // by Uptime()
};

// Keeps the peer in the chat of all players: it connects when the room service has, and says later what can't be said now. On
// the channel "friends" everybody gives his name now and then, so all know who is there; an empty one is a goodbye. Two players
// can also agree on a match by private messages:
//
//     asks: "pwfReq/" + the other's id → answers: "pwfAcc/" or "pwfDec/" + own id → asks: "StartMatch" → both go to one room
//
// Who asked and has no time any more answers an acceptance with "pwfDec/" + own id.
//
// Raises "OnGetMessage" (std::string line, MessageType, bool true) for what is said to all.
class MPChatConnection final : public Component {
public:
    static constexpr const char *FriendsChannel = "friends", *GlobalChannel = "Global";
    static constexpr size_t MostUsers = 50;

    float logOnTimeOut = 30;        // s, for one attempt
    int maxConnectionAttempts = 0;  // 0: it never gives up
    bool blockChallenge = false;    // the next invitation is not heard

    Event<> OnReady;                          // both channels are there
    Event<const ChatUser&> OnInvited;         // by whom. AcceptPWFRequest and DeclinePWFRequest answer
    Event<const ChatUser&, bool> OnAnswered;  // by whom, and whether that player comes
    Event<const ChatUser&> OnMissed;          // whose invitation was accepted too late

    static MPChatConnection* Instance();
    bool IsReady() const { return client_.CanChat() && channelCount_ > 1; }
    const std::deque<ChatUser>& Users() const { return users_; }  // who else is there, the first one first

    void Connect();
    void Disconnect();  // for good
    void Send(const std::string& message, const std::string& channel);

    void SendPWFRequestTo(const std::string& userId);
    bool AwaitsAnswerOf(const std::string& userId) const;  // for a while; then the player may ask again
    void AcceptPWFRequest() { Answer(/*comes=*/true); }
    void DeclinePWFRequest() { Answer(/*comes=*/false); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { Disconnect(); }

private:
    struct Waiting {
        std::string Text, Channel, UserId;  // one of the last two
        friend bool operator==(const Waiting&, const Waiting&) = default;
    };
    void Say(const Waiting& message);
    void EndAttempt();
    void Hear(const std::string& channel, const std::string& sender, const std::string& text);
    void HearPrivate(const std::string& sender, const std::string& text);
    void Answer(bool comes);
    void HearAnswer(const std::string& sender, bool comes);
    void MissMatch();
    void NoteUser(const std::string& id, const std::string& name);
    void GiveName();
    void GiveNameSoon();
    double TimeBetweenNames() const;  // s
    ChatUser UserCalled(const std::string& id) const;

    ChatClient client_;
    bool stayConnected_ = false;
    int attempts_ = 0, channelCount_ = 0;
    Tween timeOut_, waitForStart_;
    std::deque<Waiting> waiting_;
    std::deque<ChatUser> users_;
    std::string invited_, invitedBy_, acceptedFrom_;  // ids
    double invitedAt_ = 0, invitedByAt_ = 0;          // by Uptime(), as the next two
    double lastName_ = -INFINITY, nextName_ = 0;
};

}  // namespace game
