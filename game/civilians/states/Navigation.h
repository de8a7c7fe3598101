#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Object.h"
#include "game/civilians/states/BaseState.h"

namespace game {

class WaypointLogger;

// Leaders stroll from path point to path point, and wait at the lights on the way.

class InitialPathfinderState final : public BaseState {  // to the nearest path point
public:
    const char* Name() const override { return "sets out"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;
};

class PathfinderState final : public BaseState {  // on from the one that it has reached, and rather not back
public:
    const char* Name() const override { return "looks where to go"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

private:
    WaypointLogger* ChooseRandomPath(const StateHandler& civilian) const;
    Ref<WaypointLogger> lastChosenPathPoint_;
};

class WalkingState final : public BaseState {
public:
    bool startedWalking = false;

    const char* Name() const override { return "walks"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;
};

class WaitingState final : public BaseState {
public:
    const char* Name() const override { return "waits for green"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;

private:
    bool isWaiting_ = false;
};

// The others keep near their leader, as a loose flock.

class FollowingState final : public BaseState {
public:
    const char* Name() const override { return "follows"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;
};

class FollowerWaitingState final : public BaseState {
public:
    const char* Name() const override { return "stands by"; }
    BaseState& Tick(StateHandler& civilian, float seconds) override;
};

}  // namespace game
