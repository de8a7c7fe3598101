#pragma once

#include "engine/scene/Component.h"
#include "game/civilians/Traits.h"

#include <string_view>

namespace game {

class WorldLabel;

// Says a line at a time, in a speech bubble. Only who is near enough to read it sees the bubble.
class PedestrianDialogueManager final : public Component {
public:
    Ref<WorldLabel> dialogue;
    float dialogueTimer = 3, dialogueCooldown = 9;  // seconds: a line stays; then nothing is said for a while

    void StartDialogue(RaceCategory speaker, RaceCategory addressee, std::string_view category);

    void OnDisable() override;

private:
    Routine Say(std::string line);

    bool isSpeaking_ = false, isOnCooldown_ = false;
};

}  // namespace game
