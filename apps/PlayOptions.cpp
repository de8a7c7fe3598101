#include "PlayOptions.h"

#include "engine/base/Commands.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/render/DebugLayers.h"

#include <algorithm>
#include <charconv>

namespace city {

constexpr std::string_view PlayOptions::Help =
    R"(./run [OPTIONS] opens the city. Without a display, or with --headless, it runs as fast as it can and tells how it went.

  --grid 6x6          crossings from west to east and from south to north
  --lanes 1           each way, up to 3
  --street 100        metres from one crossing to the next
  --scene NAME        roads from content/, like Scenes/SmallCity, in place of a grid
  --cars 200          that drive at the same time
  --seed 1            another number, another city life

  --view crossing     where the camera stands: crossing, street, above, car (follows one), or X,Y,Z,TURN,DOWN in metres
                      and degrees
  --cull distance     what counts as far: distance (from the camera alone) or view (also what it shows)
  --living 500        metres around the camera in which the city lives
  --visible 120       metres in which nobody appears or vanishes
  --layers A,B        explains itself; in the window the keys 1 to 9 switch them:

  --headless          no window
  --seconds 60        of the city's time; in a window: until somebody closes it
  --fast              does not look for mistakes of the traffic, which takes time: to measure speed
  --threads 8         all cores unless said
  --figures FILE      how it went, as JSON; the terminal unless said
  --picture FILE      what the camera sees at the end, as PNG
  --data FOLDER       where preferences and saved files lie
  --size 1280x720     of the picture
)";

namespace {

// "6x6"
Int2 Pair(Options& options, std::string_view name, std::string_view otherwise, int least, int most) {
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

void SwitchLayers(const std::string& names) {
    for (size_t at = 0; at < names.size();) {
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

}  // namespace

PlayOptions PlayOptions::Read(std::span<const std::string> arguments) {
    Options options(arguments);
    PlayOptions play;
    CityPlan& plan = play.Plan;
    const Int2 grid = Pair(options, "--grid", "6x6", 2, 200);
    plan.Roads = {.Columns = grid.x, .Rows = grid.y, .Lanes = options.Number("--lanes", 1, 1, 3)};
    plan.Roads.StreetLength = static_cast<float>(options.Number("--street", 100, 20, 2000));
    plan.Scene = options.Text("--scene", "");
    plan.Cars = options.Number("--cars", 200, 0, 100'000);
    plan.Seed = plan.Roads.Seed = options.Number("--seed", 1, 0, 1'000'000);
    const std::string cull = options.Text("--cull", "distance");
    if (cull != "distance" && cull != "view") throw UsageError(fmt::format("--cull takes distance or view, not \"{}\"", cull));
    plan.CullMethod = cull == "view" ? CullMethod::CameraView : CullMethod::CalculateDistance;
    plan.LivingDistance = static_cast<float>(options.Number("--living", 500, 10, 9999));
    plan.VisibleDistance = static_cast<float>(options.Number("--visible", 120, 0, 9999));
    play.View = options.Text("--view", "crossing");
    SwitchLayers(options.Text("--layers", ""));
    play.Headless = options.Flag("--headless");
    play.Fast = options.Flag("--fast");
    if (const int seconds = options.Number("--seconds", -1, -1, 1'000'000); seconds >= 0) play.Seconds = seconds;
    Workers::Shared().SetCount(options.Number("--threads", Workers::Shared().Count(), 1, 256));
    play.Figures = options.Text("--figures", "-");
    play.Picture = options.Text("--picture", "");
    play.Size = Pair(options, "--size", "1280x720", 16, 8192);
    Peer::Current().SetDataFolder(options.Text("--data", ""));
    options.ExpectNoMore();
    return play;
}

}  // namespace city
