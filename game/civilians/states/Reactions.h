#pragma once

#include "game/civilians/states/BaseState.h"

namespace game {

// What an aggressive civilian does about somebody whom it dislikes.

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

}  // namespace game
