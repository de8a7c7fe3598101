/*
 * Draws shapes into a DrawList, turns it into a Picture and checks the pixels. Ground gives the
 * shared view: 200 by 200 pixels for 20 by 20 m, so a pixel is 10 cm wide. Areas are measured by
 * adding up darkness, while layers, directions and fitting are checked at single pixels. Saving is
 * tried with a path that works and one that does not.
 */
#include "engine/render/Picture.h"

#include "engine/base/Log.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {
namespace {

constexpr Color White = Rgb(0xFFFFFF), Black = Rgb(0x000000), Red = Rgb(0xFF0000), Green = Rgb(0x00FF00);

// 20 x 20 m from the origin, on several tiles
PictureView Ground() {
    return {.Center = Vec3(10, 0, 10), .Extent = {20, 20}, .PixelsPerMetre = 10, .Background = White, .ScaleBar = false};
}

// White counts 0, black 1 and a half-covered pixel something between, so smooth edges add their
// share. At 10 pixels per metre, 100 pixels make one square metre.
double BlackSquareMetres(const DrawList& list) {
    const Picture picture = Picture::Of(list, Ground());
    double sum = 0;
    for (int y = 0; y < picture.Height(); ++y) {
        for (int x = 0; x < picture.Width(); ++x) sum += 1 - picture.At(x, y).G;
    }
    return sum / 100;
}

TEST(Picture, ShapesCoverTheAreaThatTheyHave) {
    struct Case {
        const char* Name;
        double Area;
        std::function<void(DrawList&)> Draw;
    };
    const Case cases[] = {
        {"triangle", 55,
         [](auto& l) {
             l.Polygon(std::array{Vec3(3, 0, 3), Vec3(13, 0, 4), Vec3(4, 0, 14.1f)}, Black);
         }},
        {"partly outside", 20,
         [](auto& l) {
             // Of the rectangle, 1 by 17 m lie in view; the disc ends outside, and the line adds
             // 20 by 0.15 m: 17 + 3 = 20.
             l.Polygon(std::array{Vec3(-99, 0, 3), Vec3(1, 0, 3), Vec3(1, 0, 99), Vec3(-99, 0, 99)}, Black);
             l.Disc({300, 0, 300}, 250, Black);
             l.Line({0, 0, 1}, {20, 0, 1}, Black, 0.15f);
         }},
        {"slanted line", 5,
         [](auto& l) {
             // Steps of 6 and 8 m make a length of 10, times 0.5 m.
             l.Line({5, 0, 5}, {11, 0, 13}, Black, 0.5f);
         }},
        {"path with a corner", 9,
         [](auto& l) {
             l.Line(std::array{Vec3(1, 0, 1), Vec3(10, 0, 1), Vec3(10, 0, 10)}, Black, 0.5f);
         }},
        {"disc", 28.27,
         [](auto& l) {
             l.Disc({10, 5, 10}, 3, Black);
         }},
        {"half seen", 2,
         [](auto& l) {
             // 8 by 0.5 m at half opacity count as 2.
             l.Line({5, 0, 5}, {13, 0, 5}, Rgb(0, 0.5f), 0.5f);
         }},
        {"nowhere", 0,
         [](auto& l) {
             l.Line({5, 0, 5}, {NAN, 0, 5}, Black, 1);
             l.Line({5, 0, 5}, {5, 0, 5}, Black);
             l.Disc({INFINITY, 0, 0}, 1, Black);
         }},
    };
    for (const Case& c : cases) {
        DrawList list;
        c.Draw(list);
        // An area of 0 leaves no tolerance, so the shapes that are nowhere may not darken a single
        // pixel.
        EXPECT_NEAR(BlackSquareMetres(list), c.Area, c.Area * 0.01) << c.Name;
    }
}

TEST(Picture, HigherLayersCoverLowerOnes) {
    DrawList list;
    // Layer 2 is filled first and still ends on top; within layer 1 the later disc covers the
    // earlier.
    list.SetLayer(2);
    list.Disc({10, 0, 10}, 2, Red);
    list.SetLayer(1);
    list.Disc({10, 0, 10}, 4, Black);
    list.Disc({10, 0, 10}, 3, Green);
    const Picture picture = Picture::Of(list, Ground());
    EXPECT_EQ(picture.At(100, 100), Red);
    EXPECT_EQ(picture.At(125, 100), Green);
    EXPECT_EQ(picture.At(135, 100), Black);
}

TEST(Picture, TheViewSaysWhatIsUp) {
    DrawList list;
    list.Disc({19, 0, 10}, 0.5f, Red);    // east
    list.Disc({10, 0, 19}, 0.5f, Green);  // north
    list.Disc({10, 9, 10}, 0.5f, Black);  // high above
    PictureView view = Ground();
    const Picture north = Picture::Of(list, view);
    EXPECT_EQ(north.At(190, 100), Red);
    // Rows count downwards: z 19 is 1 m below the upper edge, hence row 10.
    EXPECT_EQ(north.At(100, 10), Green);
    EXPECT_EQ(north.At(100, 100), Black);
    view.Heading = 90;
    const Picture east = Picture::Of(list, view);
    EXPECT_EQ(east.At(100, 10), Red);
    EXPECT_EQ(east.At(10, 100), Green);
    view.Tilt = 60;
    const Picture tilted = Picture::Of(list, view);
    // 9 m to the east shrink to 9 * cos 60 = 4.5 m, 45 pixels above the middle; 9 m of height show
    // as 9 * sin 60 = 7.8 m, hence row 22 below.
    EXPECT_EQ(tilted.At(100, 55), Red);
    EXPECT_EQ(tilted.At(100, 22), Black);
}

TEST(Picture, IsFittedToItsContent) {
    DrawList list;
    list.Line({-1000, 0, 500}, {3000, 0, 500}, Black, 2000);
    // Without Center and Extent the view follows the content, 4000 by 2000 m, whose longer side
    // gets the 400 pixels.
    const Picture picture = Picture::Of(list, {.LongestSide = 400, .ScaleBar = false});
    EXPECT_EQ(picture.Width(), 400);
    EXPECT_LT(picture.Height(), picture.Width() * 0.8);
    EXPECT_EQ(picture.At(200, picture.Height() / 2), Black);
    EXPECT_NE(picture.At(1, 1), Black);
    EXPECT_GT(Picture::Of(DrawList()).Width(), 0);
}

TEST(Picture, TellsWhenItCannotBeSaved) {
    const Picture picture(4, 4, Red);
    const std::string path = testing::TempDir() + "picture_test.png";
    EXPECT_TRUE(picture.Save(path));
    EXPECT_GT(std::filesystem::file_size(path), 50u);
    std::filesystem::remove(path);
    LogCapture log;
    EXPECT_FALSE(picture.Save("/no/such/folder/a.png"));
    EXPECT_TRUE(log.Contains("/no/such/folder/a.png"));
}

}  // namespace
}  // namespace engine
