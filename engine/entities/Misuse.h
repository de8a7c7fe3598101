#pragma once

#include <stdexcept>
#include <string>

namespace engine {

// A mistake in code that uses the entity runtime. The message names the system and the component. Only tests catch it.
struct Misuse : std::logic_error {
    using std::logic_error::logic_error;
};

namespace detail {

#if CITY_CHECKS
inline constexpr bool Checks = true;
#else
inline constexpr bool Checks = false;
#endif

[[noreturn]] void FailIndex(int index, int count);
inline void CheckIndex(int index, int count) {
    if constexpr (Checks) {
        if (index < 0 || index >= count) [[unlikely]]
            FailIndex(index, count);
    }
}

}  // namespace detail
}  // namespace engine
