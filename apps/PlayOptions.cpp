/*
 * Turns the words of a command line into a PlayOptions, and a PlanOptions into changes to a city's
 * plan. Read first refuses options that contradict each other, then parses the values, and at the
 * end expects that no argument is left over. Mistakes found here end in a UsageError. Two options
 * act at once instead of being stored: the debug layers and the number of threads are set for the
 * whole process while Read runs. WriteInto works on a plan that already has its values and changes
 * just what was asked for.
 */
#include "PlayOptions.h"

#include "engine/base/Commands.h"
#include "engine/base/Workers.h"
#include "engine/render/DebugLayers.h"

#include <algorithm>
#include <charconv>

namespace city {

// Plain text, tied to the code by hand. The "up to 3" lanes are a limit in ReadPlan, 1280x720 is
// the fallback in Read, and the 60 seconds of a run without a window stand in RunHeadless. Who
// changes one of them has to change it here too.
constexpr std::string_view PlayOptions::Help =
    R"(./run [OPTIONS] opens the city. Without a display, or with --headless, it runs as fast as it can and tells how it went.

  --scene City        any scene of content/Scenes; the options of a city change its plan, here content/City/Plan.asset
  --grid 6x6          crossings from west to east and from south to north
  --lanes 1           each way, up to 3
  --street 100        metres of street between the edges of two crossings
  --roads NAME        roads from content/, like Scenes/SmallCity, in place of these three
  --cars 200          that drive at the same time
  --seed 1            another number, another city life

  --view crossing     where the camera stands: crossing, street, car (follows one), above (the whole city lives, unless
                      --living is given), or X,Y,Z,TURN,DOWN in metres and degrees
  --cull distance     what counts as far: distance (from the camera alone) or view (also what it shows)
  --living 500        metres around the camera in which the city lives: cars that drive farther vanish
  --visible 120       metres around the camera in which no new car appears once the city has started
                      (the defaults of these three lie in content/City/CullConfig.asset)
  --layers A,B        explains itself; in the window the keys 1 to 9 switch them:

  --headless          no window; Ctrl-C ends the run early, with the figures so far
  --seconds 60        of the city's time; a window stays open unless this is given
  --fast              to measure speed: counts neither the distance nor the traffic's mistakes, whose figures are null
  --threads 8         all cores unless said
  --figures FILE      how it went, as JSON; standard output unless said
  --picture FILE      what the camera sees at the end, as PNG
  --size 1280x720     of that picture, with --headless
  --data FOLDER       where preferences and saved files lie: ~/.local/share/living-city unless said; a run without a
                      window keeps nothing unless said

In the window W A S D or the arrows move, Q and E sink and rise, Shift is fast. Dragging with the left or right mouse button
turns the view, the wheel goes nearer. F follows a car, G lets go, T looks from above, P pauses, Escape ends.

The log goes to standard error. The exit code is 1 after an error in it, 2 after a mistake in the options, 130 after Ctrl-C.
)";

namespace {

// "6x6"
Int2 Pair(Options& options, std::string_view name, std::string_view otherwise, int least, int most) {
    // With "6x6" the first from_chars stops at the x and the second must stop at the end of the
    // text, so "6x", "x6" and "6x6m" are refused. If the first part fails, the second result only
    // repeats it, and nothing is read past the end.
    const std::string text = options.Text(name, otherwise);
    Int2 pair{0, 0};
    const char* end = text.data() + text.size();
    const auto first = std::from_chars(text.data(), end, pair.x);
    const bool isPair = first.ec == std::errc() && first.ptr != end && *first.ptr == 'x';
    const auto second = isPair ? std::from_chars(first.ptr + 1, end, pair.y) : first;
    if (!isPair || second.ec != std::errc() || second.ptr != end || std::min(pair.x, pair.y) < least ||
        std::max(pair.x, pair.y) > most)
        throw UsageError(
            fmt::format("{} takes two numbers from {} to {}, like {}, not \"{}\"", name, least, most, otherwise, text));
    return pair;
}

// Adds layers to those that are on and turns none off. An empty text switches nothing, as the loop
// does not begin. Names are handled from left to right, so those before an unknown one are already
// on when the error is thrown.
void SwitchLayers(const std::string& names) {
    for (size_t at = 0; at < names.size();) {
        // Without another comma, find gives npos, and the minimum makes that the end of the text.
        // With "A,B" the names span 0 to 1 and 2 to 3.
        const size_t end = std::min(names.find(',', at), names.size());
        const std::string name = names.substr(at, end - at);
        const auto layer =
            std::find_if(DebugLayers().begin(), DebugLayers().end(), [&](const DebugLayer& one) { return one.Name == name; });
        if (layer == DebugLayers().end()) {
            std::string all;
            for (const DebugLayer& one : DebugLayers()) all += fmt::format("{}{}", all.empty() ? "" : ", ", one.Name);
            throw UsageError(fmt::format("There is no layer \"{}\", but {}", name, all));
        }
        layer->IsOn = true;
        at = end + 1;
    }
}

// Tries the four words first and takes anything else as five numbers with commas between them.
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
        // Written as a negated "at most", because from_chars also reads "nan", for which each
        // comparison is false; this way it is refused like "inf". The first four numbers need a
        // comma after them, the fifth the end of the text, so neither four nor six numbers pass.
        if (error != std::errc() || !(std::abs(number) <= Farthest) || (isLast ? next != end : next == end || *next != ','))
            throw UsageError(fmt::format("--view takes above, crossing, street, car or X,Y,Z,TURN,DOWN, not \"{}\"", text));
        at = next + 1;
    }
    return {.Is = Given, .Position = {numbers[0], numbers[1], numbers[2]}, .Turn = numbers[3], .Down = numbers[4]};
}

CullMethod CullMethodNamed(const std::string& text) {
    // After this refusal a text other than "view" can only be "distance".
    if (text != "distance" && text != "view") throw UsageError(fmt::format("--cull takes distance or view, not \"{}\"", text));
    return text == "view" ? CullMethod::CameraView : CullMethod::CalculateDistance;
}

// Works on which options are present, not on their values. The second and third check exclude each
// other: --size needs --headless, and with --headless it needs --picture as well.
void RefuseWhatCannotApply(const Options& options) {
    if (options.Has("--roads")) options.Refuse({"--grid", "--lanes", "--street"}, "beside --roads, which brings its own roads");
    if (!options.Has("--headless")) options.Refuse({"--size"}, "without --headless: the picture of a window has its size");
    else if (!options.Has("--picture")) options.Refuse({"--size", "--layers"}, "to a run with neither a window nor --picture");
}

// "City" means Scenes/City, where there is one.
std::string ScenePath(const std::string& name) { return Assets::Exists("Scenes/" + name) ? "Scenes/" + name : name; }

// An option that was not given leaves its field empty, and WriteInto then keeps the scene's value.
// Pair and Text return a fallback instead of nothing, hence the questions to Has before them.
PlanOptions ReadPlan(Options& options) {
    PlanOptions plan;
    if (options.Has("--grid")) plan.Grid = Pair(options, "--grid", "6x6", 2, 200);
    plan.Lanes = options.MaybeNumber("--lanes", 1, 3);
    plan.Street = options.MaybeNumber("--street", 20, 2000);
    if (options.Has("--roads")) plan.Roads = ScenePath(options.Text("--roads", ""));
    plan.Cars = options.MaybeNumber("--cars", 0, 100'000);
    plan.Seed = options.MaybeNumber("--seed", 0, 1'000'000);
    if (options.Has("--cull")) plan.Cull = CullMethodNamed(options.Text("--cull", ""));
    plan.Living = options.MaybeNumber("--living", 10, 9999);
    plan.Visible = options.MaybeNumber("--visible", 0, 9999);
    // An empty optional compares as less than any number, so a --living alone passes. Without the
    // first condition a --visible alone would be refused for the same reason. The two are compared
    // only when both were given, not with the values in the scene's plan.
    if (plan.Living && plan.Visible > plan.Living) throw UsageError("--visible cannot be more than --living");
    return plan;
}

}  // namespace

void PlanOptions::WriteInto(CityValues& plan) const {
    // The largest grid that --grid and --street allow has 199 streets of 2000 m on a side, 398 km,
    // and so a diagonal of about 563 km before the crossings are added. That stays well below
    // these 1000 km.
    constexpr float WholeCity = 1e6;  // metres, beyond the corners of the largest
    // Grid, lanes and street length describe roads by numbers, so a file of roads named by the
    // plan has to go. This comes before the line that sets Roads, which would otherwise be cleared
    // again.
    if (Grid || Lanes || Street) plan.RoadsFile.clear();
    if (Grid) plan.Roads.Columns = Grid->x, plan.Roads.Rows = Grid->y;
    if (Lanes) plan.Roads.Lanes = *Lanes;
    if (Street) plan.Roads.StreetLength = static_cast<float>(*Street);
    if (Roads) plan.RoadsFile = *Roads;
    if (Cars) plan.Cars = *Cars;
    if (Seed) plan.Seed = plan.Roads.Seed = *Seed;
    if (Cull) plan.CullMethod = Cull;
    // A distance given by --living wins over AllLives; with neither, the plan keeps its own.
    if (Living || AllLives) plan.LivingDistance = Living ? static_cast<float>(*Living) : WholeCity;
    if (Visible) plan.VisibleDistance = *Visible;
}

PlayOptions PlayOptions::Read(std::span<const std::string> arguments) {
    Options options(arguments);
    RefuseWhatCannotApply(options);
    PlayOptions play{.Scene = ScenePath(options.Text("--scene", "City")),
                     .Plan = ReadPlan(options),
                     .View = ViewNamed(options.Text("--view", "crossing"))};
    // Only the named view "above" does this. A view from high up given as numbers leaves the
    // living distance as it is.
    play.Plan.AllLives = play.View.Is == StartView::Kind::Above;
    // An empty optional does not equal 0, so this catches an explicit --cars 0 and not a plan that
    // has no cars itself.
    if (play.View.Is == StartView::Kind::Car && play.Plan.Cars == 0)
        throw UsageError("--view car does not apply beside --cars 0");
    SwitchLayers(options.Text("--layers", ""));
    play.Seconds = options.MaybeNumber("--seconds", 0, 1'000'000);
    Workers::Shared().SetCount(options.Number("--threads", Workers::Shared().Count(), 1, 256));
    play.Figures = options.Text("--figures", "");
    // "-" is another way to say standard output, which is an empty name from here on.
    if (play.Figures == "-") play.Figures.clear();
    play.Picture = options.Text("--picture", "");
    play.Size = Pair(options, "--size", "1280x720", 16, 8192);
    // Stays empty unless given, so that Play can choose by whether there is a window.
    if (options.Has("--data")) play.DataFolder = options.Text("--data", "");
    play.Headless = options.Flag("--headless");
    play.Fast = options.Flag("--fast");
    // Has to come after the last option is read, or that option would count as left over.
    options.ExpectNoMore();
    return play;
}

}  // namespace city
