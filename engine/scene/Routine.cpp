/*
 * Runs coroutines step by step for components. StartRoutine runs one up to its first wait, which
 * notes itself in the shared RoutineState; RunRoutines then resumes those whose wait is over.
 * Awaiting another Routine moves Innermost down to it, and its end moves Innermost back up. A stop
 * during a step is just marked, and Resume destroys the frames once it has control again.
 */
#include "engine/scene/Routine.h"

#include "engine/base/Log.h"
#include "engine/scene/StageInside.h"

namespace engine {

// A started routine, with those that it awaits.
struct RoutineState {
    Component* Owner = nullptr;
    Routine::Handle Outermost;          // null once it ended; its frame holds the frames of all others
    Routine::Handle Innermost;          // the one that goes on
    const RoutineWait* Wait = nullptr;  // lies in the innermost frame
    uint64_t Frame = 0;                 // when the wait began
    double Until = 0;                   // game time
    bool Executing = false;
    bool Stopped = false;

    ~RoutineState() { End(); }
    void Resume();
    void Fail(const std::exception_ptr& failure) const;
    void Stop();
    void End() {
        // Cleared before the frame is destroyed: cleanup code in the frame may call Stop again,
        // and then finds nothing left to destroy.
        if (const Routine::Handle ended = std::exchange(Outermost, nullptr)) ended.destroy();
    }
};

RoutineWait NextFrame() { return {}; }
RoutineWait Seconds(float gameTime) { return {RoutineWait::Kind::Seconds, gameTime, {}}; }
RoutineWait EndOfFrame() { return {RoutineWait::Kind::EndOfFrame, 0, {}}; }
RoutineWait WaitFor(std::function<bool()> condition, bool value) {
    return {RoutineWait::Kind::Condition, 0, std::move(condition), value};
}

void RoutineWait::await_suspend(Routine::Handle routine) {
    RoutineState& state = *routine.promise().State;
    const FrameTime& now = Stage::Current().Time.Now();
    // Points at the awaiter in the suspended frame, so it may be read just until the routine is
    // resumed or destroyed.
    state.Wait = this;
    state.Frame = now.Frame;
    // With Elapsed at 10 and a length of 0.5, Until is 10.4999995.
    state.Until = now.Elapsed + Length - 5e-7;  // a sum of frames may miss it by a rounding
}

std::coroutine_handle<> RoutineJoin::await_suspend(Routine::Handle outer) {
    RoutineState& state = *outer.promise().State;
    // A routine stopped in this step starts nothing more: control goes back to Resume, which ends
    // it.
    if (state.Stopped) return std::noop_coroutine();
    const Routine::Handle inner = Inner.Get();
    inner.promise().Outer = outer;
    inner.promise().State = &state;
    state.Innermost = inner;
    return inner;
}

void RoutineJoin::await_resume() {
    // Throws at the co_await of the outer routine, which may catch it. If none does, the failure
    // climbs to the outermost one, and Resume logs it.
    if (const std::exception_ptr failure = Inner.Get().promise().Failure) std::rethrow_exception(failure);
}

RoutineWait Routine::promise_type::await_transform(const RoutineHandle& other) {
    // The other routine keeps its own state and turn, so this one merely polls it. A stopped
    // routine or an empty handle also counts as no longer running.
    return WaitFor([other] { return other.Running(); }, false);
}

std::coroutine_handle<> Routine::promise_type::Final::await_suspend(Handle finished) noexcept {
    const promise_type& promise = finished.promise();
    // No outer routine means that the outermost has finished: control returns to Resume, which
    // finds it done.
    if (!promise.Outer) return std::noop_coroutine();
    promise.State->Innermost = promise.Outer;
    if (promise.State->Stopped) return std::noop_coroutine();
    return promise.Outer;
}

void RoutineState::Resume() {
    Executing = true;
    Innermost.resume();
    Executing = false;
    // Not done means that it stands at a wait, or that a stop cut it short.
    if (!Outermost.done()) {
        if (Stopped) End();
        return;
    }
    if (const std::exception_ptr failure = Outermost.promise().Failure) Fail(failure);
    End();
}

void RoutineState::Fail(const std::exception_ptr& failure) const {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        Log::Error("{}: a routine of {} failed: {}", Owner->Name(), Owner->Type().Name, error.what());
    } catch (...) {
        Log::Error("{}: a routine of {} failed", Owner->Name(), Owner->Type().Name);
    }
}

void RoutineState::Stop() {
    Stopped = true;
    if (!Executing) End();
}

bool RoutineHandle::Running() const { return state_ && state_->Outermost && !state_->Stopped; }

void RoutineHandle::Stop() {
    if (state_) state_->Stop();
}

RoutineHandle Component::StartRoutine(Routine routine) {
    Stage::Inside& stage = *Stage::Current().inside_;
    if (dying_ || !stage.Lives(*owner_)) {
        Log::Error("{}: a routine of {} cannot start: it is inactive or destroyed", Name(), type_->Name);
        return {};
    }
    const auto state = std::make_shared<RoutineState>();
    state->Owner = this;
    state->Outermost = state->Innermost = routine.Release();
    state->Outermost.promise().State = state.get();
    hasRoutines_ = true;
    // Registered before the first step, so that StopRoutines called from within that step reaches
    // it. If it ends there, the next RunRoutines sweeps it out.
    stage.Routines.push_back(state);
    stage.RoutinesOf[this].push_back(state);
    state->Resume();
    return RoutineHandle(state);
}

void Component::StopRoutines() {
    if (hasRoutines_) Stage::Current().inside_->StopRoutines(*this);
}

void Stage::Inside::StopRoutines(Component& component) {
    component.hasRoutines_ = false;
    // Taken out first: what a routine cleans up may start others.
    if (const auto own = RoutinesOf.extract(&component)) {
        for (const auto& state : own.mapped()) state->Stop();
    }
}

void Stage::Inside::RunRoutines(bool endOfFrame) {
    const FrameTime& now = Stage::Current().Time.Now();
    // NextFrame and Seconds need a later frame: even Seconds(0) begun in frame 7 goes on in frame
    // 8 at the earliest. A condition may be met in the frame in which it began.
    const auto isDue = [&](const RoutineState& state) {
        switch (state.Wait->What) {
            case RoutineWait::Kind::NextFrame:
                return now.Frame > state.Frame;
            case RoutineWait::Kind::Seconds:
                return now.Frame > state.Frame && now.Elapsed >= state.Until;
            case RoutineWait::Kind::Condition:
                return state.Wait->Ready() == state.Wait->Value;
            case RoutineWait::Kind::EndOfFrame:
                return true;
        }
        return false;
    };
    // Routines started during the loop are appended and wait for the next call. They may also move
    // the vector's storage, hence the index and the copied pointer.
    const size_t count = Routines.size();
    for (size_t i = 0; i < count; ++i) {
        const std::shared_ptr<RoutineState> state = Routines[i];
        if (!state->Outermost || state->Executing) continue;
        if ((state->Wait->What == RoutineWait::Kind::EndOfFrame) != endOfFrame) continue;
        try {
            if (!isDue(*state)) continue;
        } catch (...) {
            state->Fail(std::current_exception());
            state->Stop();
            continue;
        }
        state->Resume();
    }
    std::erase_if(Routines, [this](const auto& state) {
        if (state->Outermost) return false;
        // The owner serves as a key here and is not followed. Its entry may be gone already, taken
        // out by StopRoutines.
        const auto own = RoutinesOf.find(state->Owner);
        if (own != RoutinesOf.end() && std::erase(own->second, state) && own->second.empty()) RoutinesOf.erase(own);
        return true;
    });
}

}  // namespace engine
