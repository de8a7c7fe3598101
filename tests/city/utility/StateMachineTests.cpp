/*
 * Drives state machines frame by frame with states that write down their calls and conditions
 * whose answers the test sets. The fixture wires two states and two conditions into a small graph,
 * and each test copies its machine from a template. Conditions answer in one frame and the machine
 * acts on the answers in the next, so the tests count frames closely. The simple machine needs no
 * conditions: its states carry their own result and successor.
 */
#include "city/utility/SimpleStateMachine.h"
#include "city/utility/StateMachine.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace city {
namespace {

using testing::ElementsAre;

// Logs entering and leaving into a list that it does not own; Calls must be set before a machine
// uses the state.
struct Duty : StateBase {
    std::vector<std::string>* Calls = nullptr;
    void EnterState() override { Calls->push_back("enter " + Name()); }
    void LeaveState() override { Calls->push_back("leave " + Name()); }
};
COMPONENT(Duty) { field.Base<StateBase>(); }

struct Sight : TransitionCondition {
    // The type is written with its namespace because the inherited member StateResult hides it
    // inside this class.
    city::StateResult Next = city::StateResult::None;
    int Ticks = 0;
    void Tick() override {
        ++Ticks;
        StateResult = Next;
    }
};
COMPONENT(Sight) {}

struct Patrol : StateMachine {
    void OnCreate() override {
        // Cleared before the base runs, so that the base's own set-up already finds it and the
        // machine starts switched on.
        DisableByDefault = false;
        StateMachine::OnCreate();
    }
};
COMPONENT(Patrol) { field.Base<StateMachine>(); }

// A patrol that drives around, chases when it sees somebody, and gives up when a second condition says so.
class StateMachines : public testing::Test {
protected:
    // The order of members matters: the stage is built before the objects made on it, and the log
    // outlives the stage and the states that point to it.
    std::vector<std::string> calls;
    Stage stage;
    Duty &drive = Make<Duty>("drive"), &chase = Make<Duty>("chase");
    Sight &seen = Make<Sight>("seen"), &tired = Make<Sight>("tired");

    StateMachines() {
        drive.Calls = chase.Calls = &calls;
        // A transition names its condition, then the state after success, then the one after
        // failure. The empty first entry must be passed over without harm.
        drive.transitions = {{}, {&seen, &chase, nullptr}, {&tired, &chase, nullptr}};
        chase.transitions = {{&tired, &drive, &chase}};
    }
    template <typename T>
    T& Make(std::string name) {
        return stage.Create(std::move(name)).Add<T>();
    }
    // A component looks for its initial state as soon as it is created: it is made as a template, like designers do.
    template <typename T, typename State>
    T& Machine(State& initialState) {
        T& machine = stage.CreateTemplate("machine").Add<T>();
        machine.initialState = initialState;
        return stage.Copy(machine);
    }
};

TEST_F(StateMachines, FollowTheFirstConditionOneFrameLater) {
    auto& machine = Machine<Patrol>(drive);
    std::vector<StateBase*> changes;
    machine.StateChanged.Add([&](StateBase* state) { changes.push_back(state); });
    stage.Frame();
    EXPECT_EQ(machine.CurrentState(), &drive);
    // Both conditions succeed in the second frame, which is each one's second tick. The third
    // frame begins with these answers: the first match leads to chase, and the old state's
    // conditions are reset instead of ticked.
    seen.Next = tired.Next = StateResult::Success;
    stage.Frame();
    EXPECT_EQ(machine.CurrentState(), &drive);
    EXPECT_EQ(tired.Ticks, 2);
    stage.Frame();
    EXPECT_EQ(machine.CurrentState(), &chase);
    EXPECT_EQ(tired.Ticks, 2);  // it was not asked again
    EXPECT_EQ(tired.StateResult, StateResult::None);
    EXPECT_THAT(changes, ElementsAre(&chase));
    // There is no "enter drive", since this machine was active from the start; one that is
    // switched on later does enter its first state.
    EXPECT_THAT(calls, ElementsAre("leave drive", "enter chase"));

    // Failure leads from chase to chase, which counts as no change: nothing is reported.
    tired.Next = StateResult::Fail;  // leads to where it is
    for (int i = 0; i < 3; ++i) stage.Frame();
    EXPECT_EQ(changes.size(), 1u);
    DestroyNow(&drive.Owner());
    tired.Next = StateResult::Success;  // leads nowhere any more
    for (int i = 0; i < 3; ++i) stage.Frame();
    EXPECT_EQ(machine.CurrentState(), &chase);
}

TEST_F(StateMachines, WaitUntilSwitchedOn) {
    auto& machine = Machine<StateMachine>(drive);
    EXPECT_FALSE(machine.Owner().IsActive());
    machine.SwitchEnabledState(true);
    EXPECT_TRUE(machine.Owner().IsActive());
    EXPECT_EQ(machine.CurrentState(), &drive);
    EXPECT_THAT(calls, ElementsAre("enter drive"));

    // A machine without an initial state removes itself, so the reference reads as empty a frame
    // later.
    const Ref<Patrol> aimless = Make<Patrol>("aimless");
    stage.Frame();
    EXPECT_FALSE(aimless);
}

struct Errand : SimpleStateBase {
    void Tick() override { StateResult = city::StateResult::Success; }
};
COMPONENT(Errand) { field.Base<SimpleStateBase>(); }

TEST_F(StateMachines, SimpleOnesEndAfterTheLastState) {
    auto &first = Make<Errand>("first"), &last = Make<Errand>("last");
    first.nextSuccessState = last;
    auto& machine = Machine<SimpleStateMachine>(first);
    std::vector<SimpleStateBase*> changes;
    machine.StateChanged.Add([&](SimpleStateBase* state) { changes.push_back(state); });
    // Six frames are more than the two changes need, so a further report after the final null
    // would show up.
    for (int i = 0; i < 6; ++i) stage.Frame();
    EXPECT_THAT(changes, ElementsAre(&last, nullptr));
}

}  // namespace
}  // namespace city
