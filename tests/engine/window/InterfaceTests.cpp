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
    canvas.Add<ui::Image>().color = Rgb(0x000000);
    const auto addSquare = [&](float left) -> ui::Image& {
        ui::Rect& rect = stage.Create("Square", &canvas).Add<ui::Rect>();
        rect.Anchor({0, 1});
        rect.position.x = 2 * left;
        rect.size = {200, 200};
        ui::Image& image = rect.Owner().Add<ui::Image>();
        image.color = Rgb(0xFF0000);
        return image;
    };
    addSquare(1).fill = 0.5f;
    ui::Image& clock = addSquare(100);
    clock.fill = 0.25f;
    clock.fillWay = FillWay::Around;
    addSquare(200).Owner().Add<ui::Mask>().corner = 100;
    MeshRenderer& model = stage.CreateTemplate("Ball").Add<MeshRenderer>();
    model.mesh = "Sphere";
    addSquare(300).model = model.Owner();

    renderer.Draw(stage, Screen::Size());
    const Picture picture = renderer.Read();
    const struct {
        int X, Y;
        bool IsRed;
        const char* What;
    } probes[] = {
        {0, 50, false, "beside a sharp edge"}, {1, 50, true, "at a sharp edge"},   {50, 50, true, "filled"},
        {51, 50, false, "not filled"},         {190, 10, true, "the first hours"}, {190, 90, false, "later hours"},
        {110, 10, false, "the last hours"},    {250, 2, true, "in a round mask"},  {205, 5, false, "outside a round mask"},
        {350, 50, true, "a model, at once"},   {302, 2, false, "beside a model"},
    };
    for (const auto& [x, y, isRed, what] : probes) {
        const float red = picture.At(x, y).R;
        EXPECT_TRUE(isRed ? red > 0.3f : red == 0) << what << ": " << red;
    }
}

}  // namespace
}  // namespace engine
