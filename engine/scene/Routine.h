#pragma once

#include <coroutine>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace engine {

class RoutineHandle;
struct RoutineState;

// A coroutine: work that takes several frames, written as one function:
//
//     Routine Blink() {
//         while (true) {
//             light->SetActive(!light->IsActive());
//             co_await Seconds(0.5f);
//         }
//     }
//     StartRoutine(Blink());
//
// It can await NextFrame(), Seconds(t) of game time, Until(condition), While(condition), EndOfFrame() and other routines:
// co_await Blink(). Arguments are kept in the routine. What a lambda captures is not, so a routine that is a lambda takes
// everything as arguments. Structs with strings or lists get a name before they are handed to an awaited routine.
class Routine {
public:
    struct promise_type;
    using Handle = std::coroutine_handle<promise_type>;

    explicit Routine(Handle handle) : handle_(handle) {}
    Routine(Routine&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    Routine& operator=(Routine&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Routine() {
        if (handle_) handle_.destroy();
    }

    Handle Get() const { return handle_; }
    Handle Release() { return std::exchange(handle_, nullptr); }

private:
    Handle handle_;
};

// The condition that a routine waits for. The stage polls it once a frame, after the per-frame hooks.
struct RoutineWait {
    enum class Kind : uint8_t { NextFrame, Seconds, Condition, EndOfFrame };
    Kind What = Kind::NextFrame;
    float Length = 0;             // game time, for Seconds
    std::function<bool()> Ready;  // for Condition
    bool Value = true;            // that it waits for

    bool await_ready() const noexcept { return false; }
    void await_suspend(Routine::Handle routine);
    void await_resume() const noexcept {}
};

RoutineWait NextFrame();
RoutineWait Seconds(float gameTime);
RoutineWait EndOfFrame();
RoutineWait WaitFor(std::function<bool()> condition, bool value);

// GCC 12 destroys twice what a lambda or aggregate owns that is made inside a co_await expression.
template <typename Condition>
constexpr bool SafeInAwait = std::is_lvalue_reference_v<Condition> || std::is_trivially_destructible_v<Condition>;

template <typename Condition>
RoutineWait Until(Condition&& condition) {
    static_assert(SafeInAwait<Condition>, "give a lambda that owns something a name before the co_await");
    return WaitFor(condition, true);
}
template <typename Condition>
RoutineWait While(Condition&& condition) {
    static_assert(SafeInAwait<Condition>, "give a lambda that owns something a name before the co_await");
    return WaitFor(condition, false);
}

struct RoutineJoin {
    Routine Inner;
    bool await_ready() const noexcept { return false; }
    std::coroutine_handle<> await_suspend(Routine::Handle outer);
    void await_resume();  // an exception that ended the inner routine comes out here
};

struct Routine::promise_type {
    Handle Outer;                   // the routine that awaits this one
    RoutineState* State = nullptr;  // shared by all that await each other
    std::exception_ptr Failure;

    Routine get_return_object() { return Routine(Handle::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    struct Final {
        bool await_ready() noexcept { return false; }
        std::coroutine_handle<> await_suspend(Handle finished) noexcept;
        void await_resume() noexcept {}
    };
    Final final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { Failure = std::current_exception(); }

    RoutineWait await_transform(RoutineWait wait) { return wait; }
    RoutineJoin await_transform(Routine&& inner) { return RoutineJoin{std::move(inner)}; }
    RoutineWait await_transform(const RoutineHandle& other);  // until it has ended, in whatever way
};

// A handle to a started routine.
class RoutineHandle {
public:
    RoutineHandle() = default;
    explicit RoutineHandle(std::shared_ptr<RoutineState> state) : state_(std::move(state)) {}
    bool Running() const;
    void Stop();  // also from inside the routine: it then ends at its next wait

private:
    std::shared_ptr<RoutineState> state_;
};

}  // namespace engine
