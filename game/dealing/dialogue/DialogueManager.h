#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "game/dealing/dialogue/Conversations.h"
#include "game/dealing/dialogue/DialogueTrigger.h"

#include <map>

namespace engine {
class SceneCamera;
class VirtualCamera;
}  // namespace engine

namespace game {

class ClearView;

// Leads the conversations of a scene, one at a time. A DialogueScreen on its object shows them; scripts and tests can also read
// the answers and choose one here.
class DialogueManager final : public Component {
public:
    static inline PerPeer<Ref<DialogueManager>> Instance;  // the first one

    Ref<Conversations> conversations;
    Ref<SceneCamera> camera;  // looks at the two while they talk, when it has a CameraDirector. None: the view stays
    std::map<std::string, int32_t> Variables;
    Event<> OnLine, OnEnd;  // the other one says something; it is over

    void Start(const std::string& title, SceneObject& player, SceneObject& other);
    void Stop();
    void TurnAway();  // the player has had enough: it stops, and nobody speaks to him for a moment
    bool IsRunning() const { return phase_ != Phase::Silent; }
    bool IsWith(const SceneObject& person) const { return IsRunning() && (player_ == &person || other_ == &person); }

    // Of the conversation that runs.
    const std::string& Title() const { return conversation_.Title; }
    const std::string& Speaker() const { return conversation_.Speaker; }
    const std::string& Line() const { return line_; }
    std::vector<std::string> Answers() const;
    void Choose(size_t answer);

    void OnCreate() override;
    void OnLateFrame() override;
    void OnDisable() override { Stop(); }

private:
    enum class Phase : uint8_t { Silent, Starting, Talking, Ending };
    using Notice = void (ConversationListener::*)(SceneObject&);

    void Tell(Notice notice, std::string_view name);
    void Say(const DialogueLine& line);
    bool IsMet(const Dictionary<std::string, int32_t>& needs);
    const DialogueLine* NextOpening();
    void LookAtBoth();
    void Hide(std::vector<Ref<ClearView>> strangers);  // and nobody else

    Phase phase_ = Phase::Silent;
    bool mustStop_ = false;  // one of the two went while the start was told
    double quietUntil_ = 0;  // s
    Conversation conversation_;
    // Whoever goes ends the conversation before (DialogueTrigger::OnDisable).
    SceneObject *player_ = nullptr, *other_ = nullptr;
    Ref<VirtualCamera> view_;
    std::vector<Ref<ClearView>> hidden_;  // who stand between the camera and the two
    std::string line_;
    std::vector<DialogueAnswer> answers_;     // that are offered
    std::map<std::string, size_t> openings_;  // how many each conversation has had
};

}  // namespace game
