/*
 * Checks a texture's record of rewritten rows and the loading of PNG files by name. The first test
 * writes into a small atlas and asks what changed since a remembered version. The second builds a
 * content folder on disk, loads from it on a stage of its own peer, and removes it at the end.
 */
#include "engine/render/Texture.h"

#include "engine/base/Log.h"
#include "engine/render/Picture.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <unistd.h>
#include <filesystem>
#include <fstream>

namespace engine {
namespace {

TEST(Texture, TellsWhichRowsWereRewritten) {
    Texture atlas({8, 8}, PixelFormat::Alpha);
    EXPECT_EQ(atlas.ChangedSince(0).Count, 8);
    const uint64_t before = atlas.Version();
    // Two rows of two pixels: written at 4, 5, the 255 lands at 5, 5.
    const std::vector<uint8_t> glyph{0, 255, 0, 0};
    atlas.Write({4, 5}, {2, 2}, glyph);
    EXPECT_EQ(atlas.At(5, 5), (Color{1, 1, 1, 1}));
    EXPECT_EQ(atlas.At(5, 6).A, 0);
    // The block is two rows high and starts at row 5, so rows 5 and 6 have changed.
    EXPECT_EQ(atlas.ChangedSince(before).First, 5);
    EXPECT_EQ(atlas.ChangedSince(before).Count, 2);
    EXPECT_THROW(atlas.Write({7, 0}, {2, 2}, glyph), std::invalid_argument);
    // Two by three pixels need six bytes, and there are four.
    EXPECT_THROW(atlas.Write({0, 0}, {2, 3}, glyph), std::invalid_argument);

    const auto identity = atlas.Identity();
    atlas.Reset({1, 1}, PixelFormat::Floats);
    // Whoever holds the old identity can tell by its expiry that the texture was set up anew.
    EXPECT_TRUE(identity.expired());
    atlas.Write({0, 0}, {1, 1}, std::vector{Vec4(-3, 1000, 0.25f, 2)});
    EXPECT_EQ(atlas.At(0, 0), (Color{-3, 1000, 0.25f, 2}));
}

TEST(Texture, ComesFromPngFilesInTheContent) {
    const auto folder = std::filesystem::temp_directory_path() / fmt::format("textures-{}", getpid());
    std::filesystem::create_directories(folder / "In");
    Picture picture(2, 3, Rgb(0x0000FF));
    picture.Pixels()[1] = 0xFF0000FF;
    picture.Save(folder / "In/Sign.png");
    picture.Save(folder / "Outside.png");
    // The signature is right, so only the missing rest can give the file away.
    std::ofstream(folder / "In/Broken.png") << "\x89PNG\r\n\x1a\n and no more";

    Peer peer("painter");
    const Peer::Scope as(peer);
    const Stage stage;
    Assets::SetRoot(folder / "In");
    const Texture* sign = Texture::Load("Sign");
    ASSERT_TRUE(sign);
    EXPECT_EQ(sign, Texture::Load("Sign"));
    EXPECT_EQ(sign->Size(), Int2(2, 3));
    EXPECT_EQ(sign->At(1, 0), Rgb(0xFF0000)) << "the first row is the upper one";

    const LogCapture log;
    for (const char* path : {"Broken", "Missing", "../Outside", "Missing"}) EXPECT_FALSE(Texture::Load(path)) << path;
    // Four loads fail but three errors are logged: the second request for Missing adds none.
    EXPECT_EQ(log.Count(LogLevel::Error), 3);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace engine
