#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>

namespace engine {
class Collider;
}

namespace game {

class CharacterLocomotion;

// Something that a character can do for a while. It lies beside the CharacterLocomotion, which starts and stops it.
class CharacterAbility : public Component {
public:
    std::string state;  // of the StateBehaviours that holds meanwhile; empty: none

    bool IsActive() const { return isActive_; }

protected:
    friend class CharacterLocomotion;
    CharacterLocomotion& Character() const;

    // An ability runs only where its character is owned, unless everybody has to see it.
    virtual bool RunsOnCopies() const { return false; }
    virtual bool StartsByItself() const { return false; }  // as soon as there is a local character, and after a respawn
    virtual bool StaysActiveOnDeath() const { return false; }
    virtual bool CanStart() const { return true; }
    virtual bool CanStop() const { return true; }  // a forced stop doesn't ask
    virtual void OnAbilityStart() {}
    virtual void OnAbilityStop(bool /*isForced*/) {}
    virtual void OnAbilityFrame() {}
    // While it is active, and only where the character is owned.
    virtual void OnAbilityTriggerEnter(Collider& /*other*/) {}
    virtual void OnAbilityTriggerExit(Collider& /*other*/) {}

private:
    bool isActive_ = false;
};

// Something that happens to a character and passes by itself.
class CharacterEffect : public Component {
public:
    bool IsActive() const { return isActive_; }

protected:
    friend class CharacterLocomotion;
    virtual void OnEffectStart() = 0;               // again when it is started while it lasts
    virtual bool OnEffectFrame(float seconds) = 0;  // false at its end

private:
    bool isActive_ = false;
};

// Lets the body fall from the pose that it has.
class RagdollAbility final : public CharacterAbility {
public:
    void OnCreate() override;

private:
    bool RunsOnCopies() const override { return true; }
    bool StaysActiveOnDeath() const override { return true; }
    void OnAbilityStart() override;
    void OnAbilityStop(bool isForced) override;
};

// From "OnDeath" to "OnRespawn". The body falls where there is a RagdollAbility.
class DieAbility final : public CharacterAbility {
public:
    void OnCreate() override;

private:
    bool RunsOnCopies() const override { return true; }
    bool StaysActiveOnDeath() const override { return true; }
    void OnAbilityStart() override;
    void OnAbilityStop(bool isForced) override;
    void ThrowBody(const Vec3& force) const;
};

// Shakes the camera of the character that this peer steers, as a hit does.
class ShakeEffect final : public CharacterEffect {
public:
    float gain = 1.5f;      // of the camera's CameraNoise
    float duration = 0.3f;  // s

private:
    void OnEffectStart() override;
    bool OnEffectFrame(float /*seconds*/) override { return false; }  // the camera goes on by itself
};

}  // namespace game
