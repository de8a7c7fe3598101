/*
 * Lists the settings or templates that lie directly in a content folder as sorted paths without
 * ending, as Assets takes them.
 */
#include "engine/scene/AssetsIn.h"

#include "engine/scene/files/ContentFile.h"

#include <algorithm>
#include <filesystem>

namespace engine {

static std::vector<std::string> PathsIn(std::string_view folder, std::string_view ending) {
    std::vector<std::string> paths;
    std::error_code none;
    // With the error code a folder that is not there gives an empty list and no exception.
    for (const auto& file : std::filesystem::directory_iterator(std::filesystem::path(Assets::Root()) / folder, none)) {
        if (file.path().extension() == ending) paths.push_back(fmt::format("{}/{}", folder, file.path().stem().string()));
    }
    // A directory comes in no particular order.
    std::ranges::sort(paths);
    return paths;
}

std::vector<std::string> AssetPathsIn(std::string_view folder) { return PathsIn(folder, ContentFile::AssetEnding); }
std::vector<std::string> TemplatePathsIn(std::string_view folder) { return PathsIn(folder, ContentFile::TemplateEnding); }

}  // namespace engine
