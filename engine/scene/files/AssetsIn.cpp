#include "engine/scene/AssetsIn.h"

#include "engine/scene/files/ContentFile.h"

#include <algorithm>
#include <filesystem>

namespace engine {

std::vector<std::string> AssetPathsIn(std::string_view folder) {
    std::vector<std::string> paths;
    std::error_code none;
    for (const auto& file : std::filesystem::directory_iterator(std::filesystem::path(Assets::Root()) / folder, none)) {
        if (file.path().extension() == ContentFile::AssetEnding)
            paths.push_back(fmt::format("{}/{}", folder, file.path().stem().string()));
    }
    std::ranges::sort(paths);
    return paths;
}

}  // namespace engine
