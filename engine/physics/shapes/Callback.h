/*
 * Hands a callable over as two plain pointers: its address, and a function made for its type that
 * casts the address back and calls it.
 */
#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace engine::physics {

template <typename Signature>
class Callback;

// Refers to a lambda for the length of a call. Unlike std::function it never allocates.
template <typename Result, typename... Arguments>
class Callback<Result(Arguments...)> {
public:
    Callback() = default;
    // Keeps only the address, so a Callback must not outlive the lambda. Copies refer to the same
    // one.
    template <typename F>
    requires(!std::is_same_v<F, Callback>) Callback(const F& f)
        : target_(std::addressof(f)), call_([](const void* target, Arguments... arguments) -> Result {
              return (*static_cast<const F*>(target))(std::forward<Arguments>(arguments)...);
          }) {}

    // A default-constructed one is false and must not be called.
    explicit operator bool() const { return call_ != nullptr; }
    Result operator()(Arguments... arguments) const { return call_(target_, std::forward<Arguments>(arguments)...); }

private:
    const void* target_ = nullptr;
    Result (*call_)(const void*, Arguments...) = nullptr;
};

}  // namespace engine::physics
