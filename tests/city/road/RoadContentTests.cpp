#include "city/road/tools/RoadContent.h"

#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace city {
namespace {

std::string TextOf(const std::filesystem::path& file) {
    std::ifstream in(file);
    return std::string(std::istreambuf_iterator<char>(in), {});
}

// Whoever changes the templates by hand loses that with the next `./run road-content`.
TEST(RoadContent, IsWhatItsCommandWrites) {
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "road-content";
    Assets::SetRoot(folder);
    {
        Stage stage(StageMode::Editing);
        EXPECT_TRUE(CreateRoadContent(stage));
    }
    Assets::SetRoot("content");
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        ++files;
        const auto path = std::filesystem::relative(entry.path(), folder);
        EXPECT_TRUE(TextOf(entry.path()) == TextOf("content" / path)) << path;
    }
    EXPECT_GT(files, 0);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace city
