#pragma once

#include "engine/render/MeshComponents.h"

#include <string>

namespace engine {

// The one hash of all animation: of parameters, states and the clips of a crowd. It is 0 for the empty name.
constexpr int32_t AnimationHash(std::string_view name) { return static_cast<int32_t>(MeshNamed(name)); }

// A parameter or a state, given by its name or by the hash of that.
struct AnimationName {
    int32_t Hash = 0;

    constexpr AnimationName(int32_t hash = 0) : Hash(hash) {}
    constexpr AnimationName(std::string_view name) : Hash(AnimationHash(name)) {}
    constexpr AnimationName(const char* name) : Hash(AnimationHash(name)) {}
    AnimationName(const std::string& name) : Hash(AnimationHash(name)) {}
    friend bool operator==(const AnimationName&, const AnimationName&) = default;
};

}  // namespace engine
