#include "city/play/CityOptions.h"

#include "engine/base/Commands.h"
#include "engine/scene/Scenes.h"

#include <fmt/core.h>

#include <charconv>

namespace city {

namespace {

StartView ViewNamed(const std::string& text) {
    using enum StartView::Kind;
    constexpr std::pair<std::string_view, StartView::Kind> Named[] = {
        {"crossing", Crossing}, {"street", Street}, {"above", Above}, {"car", Car}};
    for (const auto& [name, kind] : Named)
        if (text == name) return {.Is = kind};

    constexpr float Farthest = 1e6;
    float numbers[5];
    const char *at = text.data(), *end = at + text.size();
    for (float& number : numbers) {
        const auto [next, error] = std::from_chars(at, end, number);
        const bool isLast = &number == &numbers[4];
        if (error != std::errc() || !(std::abs(number) <= Farthest) || (isLast ? next != end : next == end || *next != ','))
            throw UsageError(fmt::format("--view takes above, crossing, street, car or X,Y,Z,TURN,DOWN, not \"{}\"", text));
        at = next + 1;
    }
    return {.Is = Given, .Position = {numbers[0], numbers[1], numbers[2]}, .Turn = numbers[3], .Down = numbers[4]};
}

CullMethod CullMethodNamed(const std::string& text) {
    if (text != "distance" && text != "view") throw UsageError(fmt::format("--cull takes distance or view, not \"{}\"", text));
    return text == "view" ? CullMethod::CameraView : CullMethod::CalculateDistance;
}

CarBodies BodiesNamed(const std::string& text) {
    if (text == "none") return CarBodies::None;
    if (text == "simple") return CarBodies::Simple;
    if (text == "sprung") return CarBodies::Sprung;
    throw UsageError(fmt::format("--bodies takes none, simple or sprung, not \"{}\"", text));
}

}  // namespace

CityOptions CityOptions::Read(Options& options) {
    if (options.Has("--roads")) options.Refuse({"--grid", "--lanes", "--street"}, "beside --roads, which brings its own roads");
    CityOptions city;
    city.Grid = options.MaybePair("--grid", 2, 200);
    city.Lanes = options.MaybeNumber("--lanes", 1, 3);
    city.Street = options.MaybeNumber("--street", 20, 2000);
    if (options.Has("--roads")) city.Roads = Scenes::PathOfTyped(options.Text("--roads", ""));
    city.Cars = options.MaybeNumber("--cars", 0, 100'000);
    city.People = options.MaybeNumber("--people", 0, 100'000);
    if (options.Has("--bodies")) city.Bodies = BodiesNamed(options.Text("--bodies", ""));
    city.Seed = options.MaybeNumber("--seed", 0, 1'000'000);
    if (options.Has("--view")) city.View = ViewNamed(options.Text("--view", ""));
    city.Shot = options.MaybeNumber("--shot", 0, 100'000);
    if (options.Has("--cull")) city.Cull = CullMethodNamed(options.Text("--cull", ""));
    city.Living = options.MaybeNumber("--living", 10, 9999);
    city.Visible = options.MaybeNumber("--visible", 0, 9999);
    city.Fast = options.Flag("--fast");

    if (city.Living && city.Visible > city.Living) throw UsageError("--visible cannot be more than --living");
    if (city.View && city.View->Is == StartView::Kind::Car && city.Cars == 0)
        throw UsageError("--view car does not apply beside --cars 0");
    return city;
}

void CityOptions::WriteInto(CityValues& plan) const {
    constexpr float WholeCity = 1e6;  // metres, beyond the corners of the largest
    if (Grid || Lanes || Street) plan.RoadsFile.clear();
    if (Grid) plan.Roads.Columns = Grid->x, plan.Roads.Rows = Grid->y;
    if (Lanes) plan.Roads.Lanes = *Lanes;
    if (Street) plan.Roads.StreetLength = static_cast<float>(*Street);
    if (Roads) plan.RoadsFile = *Roads;
    if (Cars) plan.Cars = *Cars;
    if (People) plan.People = *People;
    if (Bodies) plan.Bodies = *Bodies;
    if (Seed) plan.Seed = plan.Roads.Seed = *Seed;
    if (Cull) plan.CullMethod = *Cull;
    if (View && View->Is == StartView::Kind::Above) plan.LivingDistance = WholeCity;
    if (Living) plan.LivingDistance = static_cast<float>(*Living);
    if (Visible) plan.VisibleDistance = static_cast<float>(*Visible);
}

}  // namespace city
