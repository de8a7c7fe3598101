#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>

namespace game {

// Every component of the two people who talk hears of it by deriving from this: first the player's, then the other one's.
class ConversationListener {
public:
    virtual ~ConversationListener() = default;
    virtual void OnConversationStart(SceneObject& /*other*/) {}
    virtual void OnConversationEnd(SceneObject& /*other*/) {}
};

void FaceTo(SceneObject& person, const SceneObject& other);  // for somebody who is free to turn

// Somebody whom the player can talk to. When one of the two goes or dies, the conversation ends.
class DialogueTrigger final : public Component {
public:
    std::string conversation;  // its title
    Ref<SceneObject> actor;    // the player

    // Does nothing while somebody talks already, also from inside the notices of a start and an end, nor while the player has a
    // question to answer, such as whether to leave.
    void Use();
    void SpeakUp();  // the same, but not to a player who fights: for those who come to him

    void OnCreate() override;
    void OnDisable() override { StopTalking(); }

private:
    void StopTalking();
};

// What the conversations of a scene and its code tell each other. Variables outlive a conversation; one that was never set is 0
// or false. The scene needs a DialogueManager.
namespace Dialogue {

void Set(const std::string& variable, int32_t value);  // also true and false
int32_t GetInteger(const std::string& variable);
bool GetBool(const std::string& variable);
std::string Title();  // of the conversation that runs, also while its end is told; else empty

}  // namespace Dialogue

}  // namespace game
