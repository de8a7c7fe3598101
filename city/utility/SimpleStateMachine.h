#pragma once

#include "city/utility/StateMachine.h"

namespace city {

// A state that reports its own result and knows what follows. Whoever visits it again clears `StateResult` first, as in
// EnterState, or it passes on at once.
class SimpleStateBase : public Component {
public:
    Event<> OnSuccess;
    Event<> OnFail;
    Event<> OnEnter;
    Event<> OnLeave;
    Ref<SimpleStateBase> nextSuccessState;
    Ref<SimpleStateBase> nextFailState;
    city::StateResult StateResult = city::StateResult::None;

    virtual void EnterState() { OnEnter(); }
    virtual void LeaveState() { OnLeave(); }
    virtual void ProcessSuccess() { OnSuccess(); }
    virtual void ProcessFail() { OnFail(); }
    virtual void Tick() {}
    void OnDisable() override { LeaveState(); }
};

class DefaultState : public SimpleStateBase {};

class SimpleStateMachine : public Component {
public:
    Ref<SimpleStateBase> initialState;
    Event<SimpleStateBase*> StateChanged;  // with null when the machine came to its end

    void Stop();
    void OnStart() override;
    void OnFrame() override;

private:
    Ref<SimpleStateBase> currentState_;
};

}  // namespace city
