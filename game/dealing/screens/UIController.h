#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// What a player of the street always sees: cash, health, the use button, the buttons of his weapons. It lies on his object.
class UIController final : public Component {
public:
    static inline PerPeer<Event<SceneObject& /*player*/>> callToMe;  // his employees come

    void UpdateCashString(int32_t cash);
    void ToggleUseButton(bool isShown);
    bool UseWasPressed() const;  // the key, or the button on the screen
    void CallToMeFunction(SceneObject& player);
};

}  // namespace game
