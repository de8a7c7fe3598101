#pragma once

#include "engine/scene/Stage.h"
#include "game/Game.h"

namespace game {

class KeyPrompt;

// Something in the world that the local player steps up to, into its trigger, and then uses with a key.
class TradingPlace : public Component {
public:
    Ref<KeyPrompt> interactUI;

    // On the server: the one that the player can be using; null when he is elsewhere. He may be a little beside the trigger
    // there.
    template <typename T>
    static const T* Near(const SceneObject& player) {
        constexpr float Reach = 8;  // m
        for (const T* place : player.GetStage().FindAll<T>()) {
            if (Distance(place->Owner().Position(), player.Position()) < Reach) return place;
        }
        return nullptr;
    }

    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;

protected:
    bool IsPlayerHere() const;  // and alive
    void ShowPrompt(bool isShown) const;
    virtual void OnPlayerLeft() = 0;

private:
    bool inTrigger_ = false;
};

}  // namespace game
