/*
 * Turns the command line into a plan in two steps. Read takes what was typed and applies the
 * screen's size, the layers and the thread count at once. Settle runs later, when it is known
 * whether a window opened, and fills in what is still open. An empty optional therefore means that
 * the player said nothing, and Settle leaves any other value alone.
 */
#include "engine/play/loop/PlayOptions.h"

#include "engine/base/Commands.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/render/DebugLayers.h"
#include "engine/storage/DataFiles.h"

#include <fmt/format.h>

#include <algorithm>

namespace engine {

namespace {

constexpr std::string_view CommonHelp =
    R"(  --scene NAME        one that content/Scenes.asset lists, or the path of any scene in content/; else the start menu
  --headless          no window; Ctrl-C ends the run early, with the figures so far
  --script FILE       plays by its lines and ends with them (docs/scripts.md); - reads them as they come
  --real-time         other programs take part: frames follow the clock, as they do in a window without a script.
                      Otherwise each frame is 1/60 s
  --seconds 60        of the game's time; a window, a script and a run in real time go on unless this is given
  --threads 8         all cores unless said
  --figures FILE      how it went, as JSON; - is standard output, where they go unless there is a script or --real-time
  --picture FILE      what the screen shows at the end, as PNG
  --size 1280x720     of the screen
  --data FOLDER       where preferences and saved files lie: ~/.local/share/living-city unless said; a script or a
                      measurement keeps nothing unless said, nor does --in-memory
  --layers A,B        explains itself; in the window F3 opens a panel that switches them:
)";

void SwitchOnLayer(std::string_view name) {
    std::vector<std::string_view> names;
    for (DebugLayer& layer : DebugLayers()) {
        if (layer.Name == name) return void(layer.IsOn = true);
        names.push_back(layer.Name);
    }
    throw UsageError(fmt::format("There is no layer \"{}\", but {}", name, fmt::join(names, ", ")));
}

// "A,B" gives A from 0 to 1, then B from 2 to the end. An empty text switches on nothing and a
// comma at the end is ignored, but an empty name between two commas is looked up like any other.
void SwitchOnLayers(std::string_view names) {
    for (size_t at = 0; at < names.size();) {
        const size_t end = std::min(names.find(',', at), names.size());
        SwitchOnLayer(names.substr(at, end - at));
        at = end + 1;
    }
}

}  // namespace

std::string PlayOptions::Help() {
    std::string help(CommonHelp);
    for (const DebugLayer& layer : DebugLayers()) help += fmt::format("      {:13} {}\n", layer.Name, layer.Help);
    return help;
}

PlayOptions PlayOptions::Read(Options& options) {
    PlayOptions play;
    play.Plan.Scene = options.Text("--scene", "");
    play.Script = options.Text("--script", "");
    play.Picture = options.Text("--picture", "");
    if (options.Has("--figures")) play.Figures = options.Text("--figures", "");
    if (options.Has("--data")) play.DataFolder = options.Text("--data", "");
    // Read after --data, so it wins when both are given. The empty folder means that nothing is
    // kept.
    if (options.Flag("--in-memory")) play.DataFolder = "";
    play.Seconds = options.MaybeNumber("--seconds", 0, 1'000'000);
    // The present count is the default, so the number of threads stays as it is unless said.
    Workers::Shared().SetCount(options.Number("--threads", Workers::Shared().Count(), 1, 256));

    // Nothing is drawn in such a run, so options about the drawing are refused before they are
    // applied.
    const bool isUnseen = options.Has("--headless") && play.Picture.empty() && play.Script.empty();
    if (isUnseen) options.Refuse({"--size", "--layers"}, "to a run with neither a window, --script nor --picture");
    SwitchOnLayers(options.Text("--layers", ""));
    Screen::SetSize(options.MaybePair("--size", 16, 8192).value_or(Screen::Size()));
    play.WantsRealTime = options.Flag("--real-time");
    // So far only a wish; Settle replaces it with what really happened.
    play.Plan.HasWindow = !options.Flag("--headless");
    play.Plan.IsScripted = !play.Script.empty();
    play.Plan.IsTyped = play.Script == "-";
    return play;
}

// The steps build on each other: IsRealTime decides what a measurement is, and that decides the
// time and the folder. A bare --headless run thus gets the unattended scene, 60 s, figures on
// standard output and no folder.
void PlayOptions::Settle(bool hasWindow) {
    Plan.HasWindow = hasWindow;
    if (Plan.Scene.empty() && !hasWindow && !Plan.IsScripted) Plan.Scene = Plan.UnattendedScene;
    // A script counts as drawn even without a window, since its lines may save pictures.
    Plan.IsDrawn = hasWindow || Plan.IsScripted || !Picture.empty();
    Plan.IsRealTime = WantsRealTime || (hasWindow && !Plan.IsScripted);
    const bool isMeasurement = !Plan.IsRealTime && !Plan.IsScripted;
    if (!Seconds && isMeasurement) Seconds = 60;
    if (!Figures && !WantsRealTime && !Plan.IsScripted) Figures = "-";
    // Measurements and scripts neither depend on the player's preferences nor change them.
    if (!DataFolder) DataFolder = isMeasurement || Plan.IsScripted ? "" : DataFiles::FolderOfUser();
}

}  // namespace engine
