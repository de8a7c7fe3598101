#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"

#include <vector>

namespace city {

enum class StateResult { None, Success, Fail };

// Watches whether it is time to leave a state, and says so in `StateResult`.
class TransitionCondition : public Component {
public:
    Event<> OnEnter;
    Event<> OnLeave;
    city::StateResult StateResult = city::StateResult::None;

    virtual void Enter() { OnEnter(); }
    virtual void Leave();
    virtual void Tick() {}
    void OnDisable() override { Leave(); }
};

class StateBase;

struct TransitionInfo {
    Ref<city::TransitionCondition> TransitionCondition;
    Ref<StateBase> OnSuccessState;
    Ref<StateBase> OnFailState;
};

class StateBase : public Component {
public:
    Event<> OnEnter;
    Event<> OnLeave;
    std::vector<TransitionInfo> transitions;

    virtual void EnterState() { OnEnter(); }
    virtual void LeaveState() { OnLeave(); }
    virtual void Tick() {}
};

// Runs one state at a time. States and conditions are components that designers join; in each frame the first condition
// in the state's list that has a result decides where to go.
//
// Waits switched off until `SwitchEnabledState(true)`, unless a derived OnCreate clears `DisableByDefault` first.
class StateMachine : public Component {
public:
    Ref<StateBase> initialState;
    Event<StateBase*> StateChanged;
    bool DisableByDefault = true;

    StateBase* CurrentState() const { return currentState_.Get(); }
    // Starts anew from the initial state, or leaves the current one; and switches the machine's object.
    void SwitchEnabledState(bool isActive);
    bool CheckForInitialStateExist(bool showWarning = true) const;

    // Without an initial state the machine destroys its object.
    void OnCreate() override;
    void OnEnable() override;  // at the initial state, without entering it
    void OnDisable() override;
    void OnFrame() override;

private:
    void Enter(StateBase* state);
    void Leave(StateBase* state);

    Ref<StateBase> currentState_;
};

}  // namespace city
