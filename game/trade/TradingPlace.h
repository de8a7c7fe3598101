#pragma once

#include "engine/scene/Stage.h"
#include "game/world/Visitors.h"

namespace game {

class KeyPrompt;

// Something in the world that the local player steps up to, into its trigger, and then uses with a key.
class TradingPlace : public Component {
public:
    Ref<KeyPrompt> interactUI;

    // Those that the player can be using, the nearest first. On the server he may be a little beside their triggers.
    template <typename T>
    static std::vector<T*> Near(const SceneObject& player) {
        constexpr float Reach = 8;  // m
        const auto way = [&](const T* place) { return Distance(place->Owner().Position(), player.Position()); };
        std::vector<T*> near;
        for (T* place : player.GetStage().FindAll<T>()) {
            if (way(place) < Reach) near.push_back(place);
        }
        std::ranges::sort(near, {}, way);
        return near;
    }

    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;

protected:
    bool IsPlayerHere();  // and alive. Ask in each frame
    // Says so to the player while he could use it. True when he does, with E or F. Ask in each frame.
    bool Offer(bool canBeUsed) const;
    virtual void OnPlayerLeft() = 0;

private:
    Visitors visitors_;  // the local player, or nobody
};

}  // namespace game
