/*
 * Plays one game from its arguments to an exit code. Play reads the options, checks that the
 * output files can be written and tries to open a window; without one it falls back to a run
 * without display. RunHeadless steps the game by a fixed 1/60 s as fast as it can, while
 * RunInWindow steps it by the time that really passed and handles the keys. Both collect Figures
 * frame by frame and save them after the loop, also when the run was interrupted.
 */
#include "Play.h"
#include "Figures.h"
#include "Game.h"
#include "LongRun.h"
#include "engine/base/Log.h"
#include "engine/base/OutputFile.h"
#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Application.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <chrono>

namespace city {

namespace {

using Time = std::chrono::steady_clock;

double MillisecondsSince(Time::time_point start) {
    return std::chrono::duration<double, std::milli>(Time::now() - start).count();
}

// Advances the city by a fixed step whatever a frame costs, so 60 seconds are 3600 frames on a
// fast machine and a slow one. Only game.Frame is timed, not the counting of cars or the display
// of progress.
void Run(Game& game, int seconds, LongRun& run, Figures& figures) {
    constexpr int FramesASecond = 60;
    for (int frame = 0; frame < seconds * FramesASecond && !run.IsInterrupted(); ++frame) {
        const auto start = Time::now();
        game.Frame(1.0f / FramesASecond);
        const double milliseconds = MillisecondsSince(start);
        const int cars = game.CountCars();
        figures.AddFrame(milliseconds, cars);
        run.Show(frame / FramesASecond, cars);
    }
    run.Hide();
}

int RunHeadless(const PlayOptions& options) {
    Game game(options);
    if (!game.Start()) return 1;
    const int seconds = options.Seconds.value_or(60);
    LongRun run(seconds);
    if (!options.Picture.empty()) Window::Hidden();  // a machine that cannot draw says so now, not after the run
    Figures figures;
    Run(game, seconds, run, figures);
    if (!figures.Save(game.City(), options.Figures)) return 1;
    if (!options.Picture.empty()) {
        // Declared before the renderer and therefore destroyed after it.
        const Window window = Window::Hidden();
        Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
        game.Draw(renderer, options.Size);
        if (!renderer.Read().Save(options.Picture)) return 1;
    }
    return run.ExitCode();
}

// How many frames the last half second had.
class FrameCounter {
public:
    void Add(float seconds) {
        ++count_;
        // The rate changes only once half a second has gathered. At 16 ms a frame, 31 frames make
        // 0.496 s and the 32nd makes 0.512 s, which gives 62.5. Until the first such moment it is
        // 0.
        if ((time_ += seconds) < 0.5f) return;
        rate_ = static_cast<float>(count_) / time_;
        count_ = 0;
        time_ = 0;
    }
    float Rate() const { return rate_; }

private:
    int count_ = 0;
    float time_ = 0, rate_ = 0;
};

std::vector<std::string> HelpLines(const Game& game, float rate) {
    std::string layers;
    // Counts from 1 to match the number keys that RunInWindow reads.
    for (size_t i = 0; i < DebugLayers().size(); ++i) layers += fmt::format("{} {}   ", i + 1, DebugLayers()[i].Name);
    return {fmt::format("{:.0f} frames a second, {} cars", rate, game.CountCars()), std::string(CityCamera::Help),
            fmt::format("P pause   H hides this   {}", layers)};
}

int RunInWindow(const PlayOptions& options, Window& window) {
    Game game(options);
    Renderer renderer;
    if (!game.Start()) return 1;

    Clock& clock = game.City().Stage().Time;
    // Counted from the clock after Start, so time that start-up has used does not shorten the run.
    // Without --seconds the end is never reached.
    const double end = options.Seconds ? clock.Now().Elapsed + *options.Seconds : INFINITY;
    Input& input = Input::Current();
    Figures figures;
    FrameCounter counter;
    bool showsHelp = true;
    const LongRun run(options.Seconds.value_or(0));
    for (auto last = Time::now(); clock.Now().Elapsed < end && !run.IsInterrupted();) {
        // Measures from the top of one round to the top of the next, drawing and showing included,
        // unlike the run without a window. The exchange sets the new starting point in the same
        // step.
        const double milliseconds = MillisecondsSince(std::exchange(last, Time::now()));
        const auto seconds = static_cast<float>(milliseconds / 1000);
        figures.AddFrame(milliseconds, game.CountCars());
        counter.Add(seconds);

        window.Poll();
        // Leaves only the loop: figures and picture are still saved below.
        if (Application::Current().IsQuitting() || input.WasPressed(Key::Escape)) break;
        if (input.WasPressed(Key::H)) showsHelp = !showsHelp;
        // Any speed above 0 pauses, and the next press always returns to 1, not to an earlier
        // speed.
        if (input.WasPressed(Key::P)) clock.Scale = clock.Scale > 0 ? 0 : 1;
        // At most nine, as '1' + 8 is '9' and the character after it is no digit.
        for (size_t i = 0; i < std::min<size_t>(DebugLayers().size(), 9); ++i) {
            if (input.WasPressed(static_cast<Key>('1' + i))) DebugLayers()[i].IsOn = !DebugLayers()[i].IsOn;
        }
        game.Frame(seconds);
        const Int2 size = Screen::Size();
        game.Draw(renderer, size, showsHelp ? HelpLines(game, counter.Rate()) : std::vector<std::string>());
        renderer.Show();
        window.Show();
    }
    if (!figures.Save(game.City(), options.Figures)) return 1;
    if (!options.Picture.empty() && !renderer.Read().Save(options.Picture)) return 1;
    return run.ExitCode();
}

// By the XDG convention. Empty, so that nothing is kept, for a user without a home.
std::string PlayersDataFolder() {
    // A relative path does not count and HOME is tried instead: "data" is passed over, "/data" is
    // used.
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && *data == '/') return fmt::format("{}/living-city", data);
    if (const char* home = std::getenv("HOME"); home && *home) return fmt::format("{}/.local/share/living-city", home);
    return {};
}

}  // namespace

int Play(std::span<const std::string> arguments) {
    PlayOptions options = PlayOptions::Read(arguments);
    Screen::SetSize(options.Size);
    // Checked before the game starts, so that a long run does not end with nowhere to put its
    // results. Empty names stand for standard output and for no picture.
    for (const std::string& file : {options.Figures, options.Picture})
        if (!file.empty()) OutputFile::ExpectWritable(file);
    std::optional<Window> window;
    if (!options.Headless) {
        // Only the opening of the window is guarded. A std::runtime_error from the game itself
        // goes on to the caller.
        try {
            window.emplace("A living city");
        } catch (const std::runtime_error& error) {
            Log::Information("{}\nSo the city runs without a window.", error.what());
            options.Headless = true;
        }
    }
    // Measurements and scripts neither depend on the player's preferences nor change them.
    Peer::Current().SetDataFolder(options.DataFolder.value_or(window ? PlayersDataFolder() : ""));
    return window ? RunInWindow(options, *window) : RunHeadless(options);
}

}  // namespace city
