#include "Play.h"
#include "Figures.h"
#include "Game.h"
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

void Run(Game& game, int seconds, Figures& figures) {
    constexpr int FramesASecond = 60;
    for (int frame = 0; frame < seconds * FramesASecond; ++frame) {
        const auto start = Time::now();
        game.Frame(1.0f / FramesASecond);
        figures.AddFrame(MillisecondsSince(start), game.CountCars());
    }
}

int RunHeadless(const PlayOptions& options) {
    Game game(options);
    if (!game.Start()) return 1;
    Figures figures;
    Run(game, options.Seconds.value_or(60), figures);
    if (!options.Picture.empty()) {
        if (options.View == "car") {
            Input input;
            input.Press(Key::F);
            game.Eyes().Update(input, 1, game.City().Entities());
        }
        const Window window = Window::Hidden();
        Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
        game.Draw(renderer, options.Size);
        if (!renderer.Read().Save(options.Picture)) return 1;
    }
    return figures.Save(game.City(), options.Figures) ? 0 : 1;
}

// How many frames the last half second had.
class FrameCounter {
public:
    void Add(float seconds) {
        ++count_;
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
    for (size_t i = 0; i < DebugLayers().size(); ++i) layers += fmt::format("{} {}   ", i + 1, DebugLayers()[i].Name);
    return {fmt::format("{:.0f} frames a second, {} cars", rate, game.CountCars()), std::string(CityCamera::Help),
            fmt::format("P pause   H hides this   {}", layers)};
}

int RunInWindow(const PlayOptions& options, Window& window) {
    Game game(options);
    Renderer renderer;
    if (!game.Start()) return 1;

    Clock& clock = game.City().Stage().Time;
    const double end = options.Seconds ? clock.Now().Elapsed + *options.Seconds : INFINITY;
    Input& input = Input::Current();
    Figures figures;
    FrameCounter counter;
    bool showsHelp = true;
    for (auto last = Time::now(); clock.Now().Elapsed < end;) {
        const double milliseconds = MillisecondsSince(std::exchange(last, Time::now()));
        const auto seconds = static_cast<float>(milliseconds / 1000);
        figures.AddFrame(milliseconds, game.CountCars());
        counter.Add(seconds);

        window.Poll();
        if (Application::Current().IsQuitting() || input.WasPressed(Key::Escape)) break;
        if (input.WasPressed(Key::H)) showsHelp = !showsHelp;
        if (input.WasPressed(Key::P)) clock.Scale = clock.Scale > 0 ? 0 : 1;
        for (size_t i = 0; i < std::min<size_t>(DebugLayers().size(), 9); ++i) {
            if (input.WasPressed(static_cast<Key>('1' + i))) DebugLayers()[i].IsOn = !DebugLayers()[i].IsOn;
        }
        game.Eyes().Update(input, std::min(seconds, 0.1f), game.City().Entities());
        game.Frame(seconds);
        const Int2 size = Screen::Size();
        game.Draw(renderer, Int2(Vec2(size) * renderer.Quality().Scale),
                  showsHelp ? HelpLines(game, counter.Rate()) : std::vector<std::string>());
        renderer.Show(size);
        window.Show();
    }
    if (!options.Picture.empty() && !renderer.Read().Save(options.Picture)) return 1;
    return figures.Save(game.City(), options.Figures) ? 0 : 1;
}

}  // namespace

int Play(std::span<const std::string> arguments) {
    PlayOptions options = PlayOptions::Read(arguments);
    Screen::SetSize(options.Size);
    std::optional<Window> window;
    if (!options.Headless) {
        try {
            window.emplace("A living city");
        } catch (const std::runtime_error& error) {
            fmt::print("{}\nSo the city runs without a window.\n", error.what());
            options.Headless = true;
        }
    }
    return window ? RunInWindow(options, *window) : RunHeadless(options);
}

}  // namespace city
