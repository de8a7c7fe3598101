#pragma once

#include "engine/base/Log.h"

#include <exception>
#include <string_view>

namespace engine {

// Calls the game's code from the engine's. What it throws is logged under this name, and the caller goes on.
template <typename Work>
bool RunGuarded(std::string_view name, const Work& work) {
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        Log::Error("{} failed: {}", name, error.what());
        return false;
    }
}

}  // namespace engine
