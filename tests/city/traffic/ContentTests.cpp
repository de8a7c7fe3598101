/*
 * Tests the game's own content. One test bakes a scene as tools do and as the game does, and
 * compares the hashes of the two worlds. The other writes a copy of the content folder with random
 * damage, loads and bakes it, and expects complaints in the log but no crash.
 */
#include "city/City.h"
#include "engine/baking/Baking.h"
#include "engine/base/Random.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"
#include "tests/engine/scene/TestContent.h"

#include <sstream>

namespace city {
namespace {

namespace fs = std::filesystem;

TEST(Content, BecomesTheSameEntitiesInTheGameAndInTools) {
    std::vector<WorldHash> hashes;
    for (const StageMode mode : {StageMode::Editing, StageMode::Playing}) {
        Stage stage(mode);
        // Added before the load, so it is there when the scene is built; hashes[0] is from editing
        // and hashes[1] from playing.
        stage.OnSceneBuilt.Add([&](Scene& scene) {
            const auto baked = Bake(scene.Roots(), stage.IsPlaying() ? BakingFor::Game : BakingFor::Tools);
            hashes.push_back(WorldHash::Of(baked->Entities()));
        });
        ASSERT_TRUE(stage.LoadScene("Scenes/SmallCity"));
    }
    // Two empty worlds would be equal too.
    EXPECT_FALSE(hashes[0].Parts.empty());
    EXPECT_EQ(hashes[0].FirstDifference(hashes[1]), "");
}

// Changes some lines of a file as a careless person or a broken disk would.
std::string Spoil(std::string_view text, RandomGenerator& random) {
    std::vector<std::string> lines;
    std::istringstream in{std::string(text)};
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    // The upper bound is not drawn, so the index fits; there must be at least one line.
    const auto any = [&]() -> std::string& { return lines[random.NextInt(0, static_cast<int>(lines.size()))]; };
    constexpr const char* numbers[] = {"-1", "0", "255", "2147483647", "-1e38", "nan", "inf", "#1", "none", "x"};
    // A file of 100 lines gets 1 to 15 changes.
    for (int i = random.NextInt(1, 6 + static_cast<int>(lines.size()) / 10); i > 0; --i) {
        std::string& line = any();
        const int kind = random.NextInt(0, 8);
        // Half of the changes replace the last word. Without a space rfind gives npos, npos + 1 is
        // 0, and the whole line goes.
        if (kind < 4) line.replace(std::min(line.rfind(' ') + 1, line.size()), line.npos, numbers[random.NextInt(0, 10)]);
        else if (kind == 4) line = any();
        else if (kind == 5) line.insert(0, "  ");
        else if (kind == 6) line.clear();
        else if (!line.empty()) line[random.NextInt(0, static_cast<int>(line.size()))] = static_cast<char>(random.NextUInt());
    }
    std::string spoiled;
    for (const std::string& line : lines) spoiled += line + "\n";
    // One file in ten loses its second half, perhaps from the middle of a line.
    if (random.NextInt(0, 10) == 0) spoiled.resize(spoiled.size() / 2);
    return spoiled;
}

struct SpoiltContent : TestContent {};

// SPOILT_ROUNDS=25 makes it the long run.
TEST_F(SpoiltContent, IsLoadedAndBakedWithoutHarm) {
    const char* wish = std::getenv("SPOILT_ROUNDS");
    const int rounds = wish ? std::atoi(wish) : 6;
    std::vector<fs::path> files;
    for (const auto& entry : fs::recursive_directory_iterator("content"))
        if (entry.is_regular_file()) files.push_back(fs::relative(entry, "content"));
    // A folder is listed in no fixed order, while each file takes numbers from the same generator.
    // Sorting lets a round be repeated by its number.
    std::ranges::sort(files);
    for (int round = 1; round <= rounds; ++round) {
        SCOPED_TRACE(round);
        LogCapture complaints;
        RandomGenerator random = RandomGenerator::FromIndex(round);
        // All files are written before the first is loaded, since they refer to one another. Those
        // left whole are written too, which undoes the damage of the round before.
        for (const fs::path& file : files) {
            std::ifstream in("content" / file, std::ios::binary);
            const std::string text{std::istreambuf_iterator<char>(in), {}};
            Write(file.string(), random.NextInt(0, 3) == 0 ? Spoil(text, random) : text);
        }
        // The old stage must go before a new one is made; the assignment alone would make the new
        // one first.
        stage.reset();
        stage = std::make_unique<Stage>(StageMode::Editing);
        for (const fs::path& file : files) {
            const std::string path = file.parent_path() / file.stem();
            if (file.extension() == ".scene") stage->LoadScene(path);
            else if (SceneObject* root = file.extension() == ".template" ? Assets::LoadTemplate(path) : nullptr)
                stage->Copy(*root);
        }
        EXPECT_FALSE(complaints.Lines().empty());
        // Whatever did open, however damaged, is baked into a world of its own.
        for (const auto& scene : stage->Scenes()) {
            World world;
            LoadBaked(world.Entities(), Bake(scene->Roots()));
            UpdateSections(world.Entities());
        }
    }
}

}  // namespace
}  // namespace city
