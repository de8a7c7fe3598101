// A sheet of what a draw list can show: the quickest way to see what a change to pictures does.
#include "engine/base/Commands.h"
#include "engine/render/Picture.h"

using namespace engine;

namespace {

// Puts cases side by side that are easily drawn wrong: a dented outline, a curved line, strokes at
// many angles, overlapping colours and small text. The order of the layers sets road and shapes
// over the grass and text over both.
DrawList Sheet() {
    constexpr Color Grass = Rgb(0xDCE8CF), Asphalt = Rgb(0x6B7280), Ink = Rgb(0x262626);
    DrawList list;
    list.Polygon(std::array{Vec3(0, 0, 0), Vec3(120, 0, 0), Vec3(120, 0, 80), Vec3(60, 0, 70), Vec3(0, 0, 80)}, Grass);

    list.SetLayer(1);
    std::vector<Vec3> road;
    // 101 points, one metre apart in x, on a sine wave between z = 20 and z = 40.
    for (int i = 0; i <= 100; ++i) {
        const auto x = static_cast<float>(i);
        road.push_back({10 + x, 0, 30 + 10 * std::sin(x * 0.08f)});
    }
    list.Line(road, Asphalt, 7);
    // Each dash takes four points, so three pieces of road, and the step of six leaves three free.
    // The condition keeps the four points inside the road; the last dash starts at point 96.
    for (size_t i = 0; i + 3 < road.size(); i += 6) list.Line(std::span(road).subspan(i, 4), Rgb(0xFFFFFF), 0.2f);
    for (int degrees = 0; degrees < 360; degrees += 10) {
        const Vec3 way = AngleAxis(static_cast<float>(degrees), Up) * Forward;
        list.Line(Vec3(105, 0, 60) + way * 3.0f, Vec3(105, 0, 60) + way * 10.0f, Rgb(0x1D4ED8));
    }
    list.Arrow({10, 0, 8}, {30, 0, 8}, Rgb(0x0F766E), 0.5f);
    list.Arrow({10, 0, 12}, {30, 0, 14}, Rgb(0x0F766E));
    // Half transparent, with centres 3 m apart at a radius of 3, so that the two overlap and show
    // how colours mix.
    list.Disc({40, 0, 10}, 3, Rgb(0xDC2626, 0.5f));
    list.Disc({43, 0, 10}, 3, Rgb(0x2563EB, 0.5f));
    list.Disc({50, 0, 10}, 0, Rgb(0xDC2626));

    list.SetLayer(2);
    const std::string_view lines[] = {"ABCDEFGHIJKLMNOPQRSTUVWXYZ", "abcdefghijklmnopqrstuvwxyz",
                                      "0123456789 !\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~"};
    // Lowered before each use, so the lines stand at 61, 57 and 53.
    float z = 65;
    for (const std::string_view line : lines) list.Text({50, 0, z -= 4}, line, Ink, 2);
    list.Text({60, 0, 30}, "A label is as small as this, from any distance", Ink);
    return list;
}

int DrawShapes(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string path = options.Text("--picture", "shapes.png");
    // Ends at 89 degrees, just short of a view along the ground.
    const int tilt = options.Number("--tilt", 0, 0, 89);
    options.ExpectNoMore();
    const PictureView view{.LongestSide = 1400, .Tilt = static_cast<float>(tilt), .NorthArrow = true};
    if (!Picture::Of(Sheet(), view).Save(path)) return 1;
    fmt::print("Drawn: {}\n", path);
    return 0;
}
COMMAND("shapes", "[--picture FILE] [--tilt DEGREES]", "Draws a sheet of all that pictures can show", DrawShapes);

}  // namespace
