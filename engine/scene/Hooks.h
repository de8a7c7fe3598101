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
    HookContactEnter = 1 << 8,
    HookContactStay = 1 << 9,
    HookContactExit = 1 << 10,
    HookTriggerEnter = 1 << 11,
    HookTriggerStay = 1 << 12,
    HookTriggerExit = 1 << 13,
};

// The hooks that T or one of its bases overrides.
template <typename T>
constexpr uint32_t HooksOf() {
    uint32_t hooks = 0;
    // Naming a hook that T hides (private, or overloaded) fails; it is overridden then, too.
#define ENGINE_HOOK_(name)                                                                                          \
    if constexpr (requires { &T::On##name; }) {                                                                     \
        if constexpr (!std::is_same_v<decltype(&T::On##name), decltype(&Component::On##name)>) hooks |= Hook##name; \
    } else {                                                                                                        \
        hooks |= Hook##name;                                                                                        \
    }
    ENGINE_HOOK_(Create)
    ENGINE_HOOK_(Enable)
    ENGINE_HOOK_(Disable)
    ENGINE_HOOK_(Start)
    ENGINE_HOOK_(Step)
    ENGINE_HOOK_(Frame)
    ENGINE_HOOK_(LateFrame)
    ENGINE_HOOK_(Destroy)
    ENGINE_HOOK_(ContactEnter)
    ENGINE_HOOK_(ContactStay)
    ENGINE_HOOK_(ContactExit)
    ENGINE_HOOK_(TriggerEnter)
    ENGINE_HOOK_(TriggerStay)
    ENGINE_HOOK_(TriggerExit)
#undef ENGINE_HOOK_
    return hooks;
}

// Logs the exception that is being handled as the failure of a component's hook.
void ReportFailedHook(const Component& component, std::string_view hook);

// What fails is logged, and everybody else goes on.
template <typename Work>
void GuardHook(const Component& component, std::string_view hook, const Work& work) {
    try {
        work();
    } catch (...) {
        ReportFailedHook(component, hook);
    }
}

}  // namespace engine
