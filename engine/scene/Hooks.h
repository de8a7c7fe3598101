#pragma once

#include "engine/scene/Component.h"

namespace engine {

// Bits of TypeInfo::Hooks.
enum Hook : uint32_t {
    HookCreate = 1,
    HookEnable = 2,
    HookDisable = 4,
    HookStart = 8,
    HookStep = 16,
    HookFrame = 32,
    HookLateFrame = 64,
    HookDestroy = 128,
};

// The hooks that T or one of its bases overrides.
template <typename T>
constexpr uint32_t HooksOf() {
    uint32_t hooks = 0;
    // Naming a hook that T hides (private, or overloaded) fails; it is overridden then, too.
#define ENGINE_HOOK_(name)                                                                                 \
    if constexpr (requires { &T::On##name; }) {                                                            \
        if constexpr (!std::is_same_v<decltype(&T::On##name), void (Component::*)()>) hooks |= Hook##name; \
    } else {                                                                                               \
        hooks |= Hook##name;                                                                               \
    }
    ENGINE_HOOK_(Create)
    ENGINE_HOOK_(Enable)
    ENGINE_HOOK_(Disable)
    ENGINE_HOOK_(Start)
    ENGINE_HOOK_(Step)
    ENGINE_HOOK_(Frame)
    ENGINE_HOOK_(LateFrame)
    ENGINE_HOOK_(Destroy)
#undef ENGINE_HOOK_
    return hooks;
}

}  // namespace engine
