/*
 * Checks that the example content loads and that its cities fill with traffic. Both tests first
 * build a ContentOfPages, a temporary folder where the game's content and the examples lie merged
 * as links, and make it the root of Assets. Anything that loads content must therefore live inside
 * the scope of that object.
 */
#include "city/run/CityRun.h"
#include "city/vehicles/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {
namespace {

namespace files = std::filesystem;

// The game's content with the examples of the pages beside it.
class ContentOfPages {
public:
    ContentOfPages() {
        // mkdtemp writes the final name over the six X, so it needs a string of its own that can
        // be changed.
        std::string folder = files::temp_directory_path() / "pages-XXXXXX";
        Assets::SetRoot(::mkdtemp(folder.data()));
        // The order matters: the examples come second and replace a file of the same path in the
        // game's content.
        for (const char* source : {"content", "tests/house/pages/content"}) {
            for (const auto& entry : files::recursive_directory_iterator(source)) {
                const files::path place = Assets::Root() / entry.path().lexically_relative(source);
                if (entry.is_directory()) {
                    // Directories are made for real and only files are linked, since two trees
                    // have to share them. The iterator reports a directory before what lies in it,
                    // so the parent of a link exists.
                    files::create_directories(place);
                } else {
                    files::remove(place);  // whoever follows a page has its file in the game, too
                    files::create_symlink(files::absolute(entry.path()), place);
                }
            }
        }
    }
    ~ContentOfPages() {
        // Deletes the links and not the files they point to. It has to come before SetRoot, after
        // which Root() would be the real content folder.
        files::remove_all(Assets::Root());
        Assets::SetRoot("content");
    }
};

// The lines that pages show are those of files in this folder (tools/check-pages), and these load.
TEST(Pages, ShowContentThatLoads) {
    const ContentOfPages content;
    const files::path examples = "tests/house/pages/content";
    for (const auto& entry : files::recursive_directory_iterator(examples)) {
        const files::path ending = entry.path().extension();
        // The loaders take a path without its ending, so "Scenes/Quay.scene" is asked for as
        // "Scenes/Quay".
        const std::string path = entry.path().lexically_relative(examples).replace_extension();
        SCOPED_TRACE(entry.path());
        const LogCapture log;
        Stage stage(StageMode::Editing);
        // The ending chooses the loader. Files of other kinds count as loaded.
        const bool isLoaded = ending == ".asset"      ? Assets::Load<SettingsAsset>(path) != nullptr
                              : ending == ".template" ? Assets::LoadTemplate(path) != nullptr
                              : ending == ".scene"    ? stage.LoadScene(path) != nullptr
                                                      : true;
        EXPECT_TRUE(isLoaded);
        // Loading may succeed and still complain, so any other line in the log fails the test. The
        // capture starts before the stage is made and hears that, too.
        for (const LogLine& line : log.Lines()) EXPECT_EQ(line.Text, "Baking complete.");
    }
}

TEST(Pages, ShowCitiesThatLive) {
    const ContentOfPages content;
    for (const char* scene : {"Scenes/Harbour", "Scenes/Quay"}) {
        SCOPED_TRACE(scene);
        city::CityRun run(scene, {});
        ASSERT_TRUE(run.Start());
        EXPECT_GT(Query<On<city::TrafficTag>>(run.Entities()).Count(), 30);
    }
}

}  // namespace
}  // namespace engine
