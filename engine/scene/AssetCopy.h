#pragma once

#include "engine/scene/Assets.h"

namespace engine {

// An asset of the same type with the same fields. It has no file, and who shares the original sees no change to it.
SettingsAsset& CopyAsset(const SettingsAsset& original);

template <typename T>
T& CopyAsset(const T& original) {
    return static_cast<T&>(CopyAsset(static_cast<const SettingsAsset&>(original)));
}

}  // namespace engine
