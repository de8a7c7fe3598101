#pragma once

#include "game/character/CharacterAbility.h"

namespace game {

class MPDMObjectiveCTF;

// Lies on each character of a match for flags. It notices the flags and the zones that the player touches, and has the place
// for a flag.
class MPCTFAbility final : public CharacterAbility {
public:
    Ref<SceneObject> carryPosition;  // none: "FlagCarryPosition" below the character, or else 3 m above it
    std::string captureZoneTag = "CaptureZone", pickupTag = "Flag";

    MPDMObjectiveCTF* CarryingFlag() const;  // null without one

    void OnCreate() override;
    void OnTriggerEnter(Collider& other) override { Touch(other); }
    void OnTriggerStay(Collider& other) override { Touch(other); }

private:
    bool StartsByItself() const override { return true; }
    bool StaysActiveOnDeath() const override { return true; }
    bool CanStop() const override { return false; }
    void Touch(Collider& other);

    double nextQuestion_ = 0;
};

}  // namespace game
