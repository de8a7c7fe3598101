#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/ui/Theme.h"
#include "game/Game.h"

#include <deque>

namespace engine::ui {
class Button;
class Label;
}  // namespace engine::ui

namespace game {

class ChatBox;
struct ChatUser;

// The window of both chats, in the ChatBox beside it: that of the match, and that of all players. There one can also invite
// somebody to a match.
//
// Hears "OnGetMessage" (std::string line, MessageType, bool global), "MenuEditing" (bool: somebody types elsewhere),
// "ActivateChat" (bool), "ClearGameChat" and "ClearGlobalChat". Raises "OnShowChatWindow" (bool).
class MPChatInput final : public Component {
public:
    enum class MessageType : uint8_t { Player, Remote, Debug };
    static constexpr size_t MostLetters = 300;  // of a line with its name

    int maxGlobalMessages = 50, maxGameMessages = 20;
    bool canOpenWithEnterKey = true;
    ui::Tone playerMessageTone = ui::Tone::Accent, remoteMessageTone = ui::Tone::Text, debugMessageTone = ui::Tone::Note;

    static MPChatInput* Instance();
    void ShowChatWindow(bool isShown);
    bool IsChatWindowOpen() const;
    size_t UnreadMessages() const { return unread_; }  // of all players, since it was last open

    void OnCreate() override;
    void OnFrame() override;

private:
    struct PersonRow {
        Ref<SceneObject> Row;
        Ref<ui::Label> Name;
        Ref<ui::Button> Invite;
        std::string UserId;
    };
    void AddExtras();
    void AddChatMessage(const std::string& message, MessageType type, bool global);
    void Choose(bool isGlobal);
    void Clear(bool global);
    void Send(const std::string& text) const;
    void AddPerson();
    void ShowPeople();
    void ShowUnread();
    bool MayPlay();  // else the player is asked for a name
    void ShowInvitation(const ChatUser& from);
    void ShowAnswer(const std::string& text);  // to an invitation

    Ref<ChatBox> box_;
    Ref<ui::Button> gameTab_, globalTab_, accept_, decline_;
    Ref<SceneObject> invitation_;
    Ref<ui::Label> invitationText_;
    Ref<SceneObject> peopleList_;
    std::vector<PersonRow> people_;
    std::deque<std::string> gameMessages_, globalMessages_;
    size_t unread_ = 0;      // of all players
    size_t unreadGame_ = 0;  // while the lines of all players are seen instead
    bool isGlobal_ = false, wasOpen_ = false, wasInRoom_ = false;
    bool isActive_ = true;     // the scoreboard isn't in front of it
    double keyOpensFrom_ = 0;  // s of real time
};

}  // namespace game
