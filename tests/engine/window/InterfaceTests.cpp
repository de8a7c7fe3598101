/*
 * Draws red shapes of the interface on black and probes single pixels on both sides of their
 * edges. The scene is drawn at a quarter of the size, so an interface drawn along with it would
 * miss these edges by some pixels. Shapes are placed in pixels from the upper left, and probes
 * count in the same way.
 */
#include "engine/base/Screen.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Rgb.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Interface, IsDrawnAtFullSizeOverASmallerScene) {
    Peer peer("player");
    const Peer::Scope asPlayer(peer);
    const Window window = Window::Hidden();
    Renderer renderer(DrawingQuality{.Samples = 1, .Scale = 0.25f});
    Stage stage;
    Screen::SetSize({640, 360});  // two units are a pixel
    SceneObject& canvas = stage.Create("Canvas").Add<ui::Canvas>().Owner();
    // Covers the scene with black, so that red can only come from the squares.
    canvas.Add<ui::Image>().color = Rgb(0x000000);
    const auto addSquareTo = [&](SceneObject& parent, Vec2 at, float side) -> ui::Image& {
        ui::Rect& rect = stage.Create("Square", &parent).Add<ui::Rect>();
        rect.Anchor({0, 1});
        // Pixels become units by doubling, and y changes its sign because it grows upwards in the
        // interface.
        rect.position = Vec2(at.x, -at.y) * 2.0f;
        rect.size = Vec2(2 * side);
        ui::Image& image = rect.Owner().Add<ui::Image>();
        image.color = Rgb(0xFF0000);
        return image;
    };
    const auto addSquare = [&](float left) -> ui::Image& { return addSquareTo(canvas, {left, 0}, 100); };
    // Covers the pixels 1 to 50 of its 100, so 0 and 51 stay black.
    addSquare(1).fill = 0.5f;
    ui::Image& clock = addSquare(100);
    // A quarter, clockwise from the top: of the corners only the upper right one is red.
    clock.fill = 0.25f;
    clock.fillWay = FillWay::Around;
    // A corner of 100 units is 50 pixels, half of the side, which makes the mask a circle.
    addSquare(200).Owner().Add<ui::Mask>().corner = 100;
    MeshRenderer& model = stage.CreateTemplate("Ball").Add<MeshRenderer>();
    model.mesh = "Sphere";
    addSquare(300).model = model.Owner();
    SceneObject& hole = addSquare(400).Owner();
    hole.Add<ui::Mask>();
    // Would reach from 450 to 650, but the mask ends at 500.
    addSquareTo(hole, {50, 0}, 200);
    addSquareTo(canvas, {0, 150}, 200).corner = 40;
    ui::Image& arc = addSquareTo(canvas, {340, 200}, 120);
    arc.corner = 120;
    // The middle is at (400, 260) and the radius is 60 pixels. A ring of 16 units is 8 pixels
    // wide, so red lies between 52 and 60 from the middle, over the first 60 degrees from the top.
    arc.ring = 16;
    arc.fill = 1 / 6.0f;
    arc.fillWay = FillWay::Around;

    // Drawn only once, so the model has to be there in its first picture.
    renderer.Draw(stage, Screen::Size());
    const Picture picture = renderer.Read();
    const struct {
        int X, Y;
        bool IsRed;
        const char* What;
    } probes[] = {
        {0, 50, false, "beside a sharp edge"}, {1, 50, true, "at a sharp edge"},      {50, 50, true, "filled"},
        {51, 50, false, "not filled"},         {190, 10, true, "the first hours"},    {190, 90, false, "later hours"},
        {110, 10, false, "the last hours"},    {250, 2, true, "in a round mask"},     {205, 5, false, "outside a round mask"},
        {350, 50, true, "a model, at once"},   {302, 2, false, "beside a model"},     {499, 90, true, "within a mask"},
        {501, 90, false, "outside a mask"},    {3, 153, false, "beyond a corner"},    {0, 170, true, "below a corner"},
        {100, 150, true, "between corners"},   {100, 349, true, "at the lower edge"}, {100, 350, false, "below it"},
        {100, 250, true, "within a panel"},    {428, 211, true, "on an arc"},         {402, 203, true, "where it begins"},
        {447, 230, true, "where it ends"},     {396, 203, false, "before an arc"},    {452, 240, false, "behind it"},
        {425, 235, false, "inside it"},
    };
    for (const auto& [x, y, isRed, what] : probes) {
        const float red = picture.At(x, y).R;
        // Black must be exactly 0, so that the faintest spill over an edge is found. Red has some
        // room, for the light on the model.
        EXPECT_TRUE(isRed ? red > 0.3f : red == 0) << what << ": " << red;
    }
}

}  // namespace
}  // namespace engine
