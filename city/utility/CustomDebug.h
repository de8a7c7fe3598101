#pragma once

#include "city/City.h"
#include "engine/base/Log.h"

// Remarks of pools and services that would only fill the log. They stay silent until somebody looks for them.
namespace city::CustomDebug {

inline bool Enable = false;

template <typename... Arguments>
void LogWarning(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    if (Enable) Log::Warning(format, std::forward<Arguments>(arguments)...);
}
template <typename... Arguments>
void LogError(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    if (Enable) Log::Error(format, std::forward<Arguments>(arguments)...);
}

}  // namespace city::CustomDebug
