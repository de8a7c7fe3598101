#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {
namespace {

// With all rooms linked, so that a name which two of them use is found out.
TEST(AllContent, LoadsWithoutAWord) {
    const LogCapture log;
    Stage stage(StageMode::Editing);
    int loaded = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Assets::Root())) {
        const std::filesystem::path ending = entry.path().extension();
        const std::string path = entry.path().lexically_relative(Assets::Root()).replace_extension();
        SCOPED_TRACE(entry.path());
        if (ending == ".asset") ASSERT_TRUE(Assets::Load<SettingsAsset>(path));
        else if (ending == ".template") ASSERT_TRUE(Assets::LoadTemplate(path));
        else if (ending == ".scene") ASSERT_TRUE(stage.LoadScene(path));
        else continue;
        ++loaded;
        for (const auto& scene : stage.Scenes()) stage.UnloadScene(*scene);  // a city would join its roads to theirs
        stage.EndFrame();
    }
    EXPECT_GT(loaded, 0);
    for (const LogLine& line : log.Lines()) EXPECT_EQ(line.Text, "Baking complete.");
}

}  // namespace
}  // namespace engine
