/*
 * Draws a list of meshes and then a list of simple shapes into one hidden picture, and probes its
 * pixels. The colours tell whether depth, tint, decals, sides and letters come out right.
 */
#include "engine/window/Renderer.h"

#include "engine/render/DrawList.h"
#include "engine/window/Window.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

Mesh Board() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Paint);
    build.Box({0, 0, 0}, {2, 2, 0.1f});
    return build.Take();
}
MESH("Board", Board);

Mesh Stripe() {
    MeshBuilder build;
    build.SetColor(Rgb(0x0000FF));
    build.Quad({-1, -0.2f, -0.05f}, {-1, 0.2f, -0.05f}, {1, 0.2f, -0.05f}, {1, -0.2f, -0.05f});
    // Lies at z = -0.05, exactly in the front of a Board that is 0.1 thick. The 1 given to Take
    // lets it win there.
    return build.Take(1);
}
MESH("Stripe", Stripe);

// Which of red, green and blue is the strongest.
char ColorAt(const Picture& picture, int x, int y) {
    const Color color = picture.At(x, y);
    // Both comparisons are strict, so grey and black count as 'b' too.
    return color.R > color.G && color.R > color.B ? 'r' : color.G > color.B ? 'g' : 'b';
}

TEST(Renderer, DrawsWithoutADisplay) {
    const Window window = Window::Hidden();
    Renderer renderer;
    const Camera camera{.Position = {0, 0, -10}, .Aspect = 1};
    MeshList list;
    list.Begin(camera);
    const auto add = [&](const char* mesh, const Vec3& at, uint32_t tint) {
        list.Add(MeshNamed(mesh), {.Position = at, .Tint = PackTint(Rgb(tint))});
    };
    add("Board", {0, 0, 5}, 0x00FF00);  // hidden by the next one
    add("Board", {0, 0, 0}, 0xFF0000);
    add("Board", {3, 0, 0}, 0x00FF00);
    add("Stripe", {3, 0, 0}, 0xFFFFFF);  // in the plane of the board's side: still in front of it
    list.Finish();
    renderer.Draw(list, {200, 200});

    DrawList shapes;
    shapes.Disc({-3, 0, 0}, 1, Rgb(0xFF0000));
    shapes.Text({0, 5, 0}, "H", Rgb(0x00FF00), 1.5f);
    // Adds to the picture of the meshes, as the probes below find both.
    renderer.Draw(shapes, camera);

    const Picture picture = renderer.Read();
    EXPECT_EQ(ColorAt(picture, 100, 100), 'r');
    // One unit at this distance is about 17 pixels, so x = 3 lies 52 to the right of the middle at
    // 100. Ten pixels up is 0.6 units, above the stripe, which ends at 0.2.
    EXPECT_EQ(ColorAt(picture, 152, 90), 'g') << "x is to the right";
    EXPECT_EQ(ColorAt(picture, 152, 100), 'b') << "the stripe";
    EXPECT_EQ(ColorAt(picture, 100, 50), 'b') << "the sky";
    EXPECT_EQ(ColorAt(picture, 48, 100), 'r') << "the disc";
    EXPECT_EQ(ColorAt(picture, 100, 13), 'g') << "the bar of the letter, from the top";
}

}  // namespace
}  // namespace engine
