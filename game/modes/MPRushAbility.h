#pragma once

#include "engine/relay/RoomView.h"
#include "game/character/DetectObjectAbility.h"

namespace game {

class MPDMObjectiveRush;

// Lies on each character of a match for targets: the player arms or disarms the charge of a target in front of it, by holding
// the key for a while.
class MPRushAbility final : public DetectObjectAbility {
public:
    float cancelDistance = 2;  // m from the target; further away, the hold is lost

    MPRushAbility() { message = "{} (hold)"; }  // with the word of the target

    std::string AbilityMessage() const override;
    void ShowWork(bool isAtWork, const RoomMessage& message);  // from the character's owner: everybody sees it

private:
    MPDMObjectiveRush* Target() const;  // null without one
    bool IsValid(SceneObject& object) const override;
    void OnAbilityStart() override;
    void OnAbilityStop(bool isForced) override;
    void OnAbilityFrame() override;
    float SecondsLeft() const;

    double heldSince_ = 0;
    double asksUntil_ = 0;  // the master client, whose answer is on the way
};

}  // namespace game
