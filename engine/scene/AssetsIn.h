#pragma once

#include "engine/scene/Assets.h"

#include <vector>

namespace engine {

// The paths of the assets that lie in a folder of the content itself, not below it, by their names.
std::vector<std::string> AssetPathsIn(std::string_view folder);
std::vector<std::string> TemplatePathsIn(std::string_view folder);

// All of them that have that type, or one derived from it.
template <typename T>
std::vector<T*> AssetsIn(std::string_view folder) {
    std::vector<T*> found;
    for (const std::string& path : AssetPathsIn(folder)) {
        if (T* asset = dynamic_cast<T*>(Assets::Load<SettingsAsset>(path))) found.push_back(asset);
    }
    return found;
}

}  // namespace engine
