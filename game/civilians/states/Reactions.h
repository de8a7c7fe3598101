#pragma once

#include "engine/base/Maths.h"
#include "game/civilians/states/BaseState.h"

namespace game {

// What an aggressive civilian does about somebody whom it dislikes, and what the other one does who has had enough. Few fights
// end with a death: only a last blow that is far too hard kills.

class PursueTargetState final : public BaseState {
public:
    const char* Name() const override { return "goes after somebody"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;
};

class AttackStanceState final : public BaseState {
public:
    const char* Name() const override { return "squares up"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

private:
    float currentWindUpTime_ = 0;
};

class AttackState final : public BaseState {
public:
    const char* Name() const override { return "strikes"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

private:
    float currentCooldownTime_ = 0;
};

class FleeingState final : public BaseState {  // after a lost fight
public:
    void Begin(StateHandler& civilian, const Vec3& from);
    const char* Name() const override { return "runs away"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

private:
    float untilCalm_ = 0;  // seconds
    float pace_ = 0;       // m/s, at which it walked before
    Vec3 aim_{0, 0, 0};
};

}  // namespace game
