#include "Play.h"
#include "Figures.h"
#include "city/core/CullConfig.h"
#include "city/run/CityRun.h"
#include "city/vehicles/Components.h"
#include "city/view/CityCamera.h"
#include "city/view/CityView.h"
#include "engine/base/Commands.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/frame/SceneCamera.h"
#include "engine/input/Input.h"
#include "engine/render/Font.h"
#include "engine/render/Layers.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <charconv>
#include <chrono>
#include <optional>

namespace city {

constexpr std::string_view PlayHelp =
    R"(./run [OPTIONS] opens the city. Without a display, or with --headless, it runs as fast as it can and tells how it went.

  --grid 6x6          crossings from west to east and from south to north
  --lanes 1           each way, up to 3
  --street 100        metres from one crossing to the next
  --scene NAME        roads from content/, like Scenes/SmallCity, in place of a grid
  --cars 200          that drive at the same time
  --seed 1            another number, another city life

  --view above        where the camera stands: above, crossing, street, or X,Y,Z,TURN,DOWN in metres and degrees
  --cull distance     what counts as far: distance (from the camera alone) or view (also what it shows)
  --living 500        metres around the camera in which the city lives
  --visible 120       metres in which nobody appears or vanishes
  --layers A,B        explains itself; in the window the keys 1 to 9 switch them:

  --headless          no window
  --seconds 60        of the city's time; in a window: until it is closed
  --threads 8         all cores unless said
  --figures FILE      how it went, as JSON; the terminal unless said
  --picture FILE      what the camera sees at the end, as PNG
  --size 1280x720     of the picture
)";

namespace {

struct PlayOptions {
    CityPlan Plan;
    bool Headless = false;
    int Seconds = 0;
    std::string View, Figures, Picture;
    Int2 Size;
};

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
        const auto layer = std::find_if(Layers().begin(), Layers().end(), [&](const Layer& one) { return one.Name == name; });
        if (layer == Layers().end()) {
            std::string all;
            for (const Layer& one : Layers()) all += fmt::format("{}{}", all.empty() ? "" : ", ", one.Name);
            throw UsageError(fmt::format("There is no layer \"{}\", but {}", name, all));
        }
        layer->IsOn = true;
        at = end + 1;
    }
}

PlayOptions Read(std::span<const std::string> arguments) {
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
    play.View = options.Text("--view", "above");
    SwitchLayers(options.Text("--layers", ""));
    play.Headless = options.Flag("--headless");
    play.Seconds = options.Number("--seconds", 60, 0, 1'000'000);
    Workers::Shared().SetCount(options.Number("--threads", Workers::Shared().Count(), 1, 256));
    play.Figures = options.Text("--figures", "-");
    play.Picture = options.Text("--picture", "");
    play.Size = Pair(options, "--size", "1280x720", 16, 8192);
    options.ExpectNoMore();
    return play;
}

CityCamera CameraFor(const std::string& view, const CityView& city) {
    CityCamera camera;
    if (view == "above") {
        camera.LookFrom(city.Middle() + Vec3(0, 0.75f, -1.05f) * city.Radius(), 0, 38);
    } else if (view == "crossing") {
        camera.LookFrom(city.Crossing() + Vec3(-17, 11, -21), 39, 22);
    } else if (view == "street") {
        camera.LookFrom(city.Crossing() + Vec3(0, 7, -32), 0, 9);
    } else {
        float numbers[5];
        const char *at = view.data(), *end = at + view.size();
        for (float& number : numbers) {
            const auto [next, error] = std::from_chars(at, end, number);
            const bool isLast = &number == &numbers[4];
            if (error != std::errc() || (isLast ? next != end : next == end || *next != ','))
                throw UsageError(fmt::format("--view takes above, crossing, street or X,Y,Z,TURN,DOWN, not \"{}\"", view));
            at = next + 1;
        }
        camera.LookFrom({numbers[0], numbers[1], numbers[2]}, numbers[3], numbers[4]);
    }
    return camera;
}

// A city and who looks at it.
class Game {
public:
    explicit Game(const PlayOptions& options)
        : city_(options.Plan), view_(city_.Stage()), camera_(CameraFor(options.View, view_)), aspect_(AspectOf(options.Size)) {
        city_.Culling().ignoreY = true;  // it lives below the camera, however high that flies
        city_.SetCullPoint(camera_.View(aspect_).Position);
        Look();
    }

    bool Start() { return city_.Start(); }

    // The city lives around the camera.
    void Frame(float seconds) {
        Look();
        city_.Frame(seconds);
    }

    void Draw(Renderer& renderer, Int2 size) {
        aspect_ = AspectOf(size);
        const Camera camera = camera_.View(aspect_);
        const Clock& clock = city_.Stage().Time;
        list_.Begin(camera, {}, renderer.Quality().ShadowPixels);
        view_.AddTo(list_, city_.Entities(), clock.Now().Elapsed, clock.FixedStep);
        renderer.Draw(list_, size);

        LayerCanvas canvas;
        for (const Layer& layer : Layers()) {
            if (layer.IsOn) layer.Draw(canvas, World::Default(), camera);
        }
        if (!canvas.Shapes.IsEmpty()) renderer.Draw(canvas.Shapes, camera);
        if (!canvas.Lines.empty()) DrawLines(renderer, canvas.Lines);
    }

    static void DrawLines(Renderer& renderer, std::span<const std::string> lines) {
        constexpr float Height = 12, Step = 20;
        DrawList glass;
        float y = 16;
        for (const std::string& line : lines) {
            glass.Text({12 + TextWidth(line) * Height / 2, y, 0}, line, Rgb(0xFFFFFF), Height);
            y += Step;
        }
        renderer.DrawOnGlass(glass);
    }

    CityRun& City() { return city_; }
    CityCamera& Eyes() { return camera_; }

private:
    static float AspectOf(Int2 size) { return static_cast<float>(size.x) / static_cast<float>(size.y); }

    void Look() {
        const Camera camera = camera_.View(aspect_);
        city_.SetCullPoint(camera.Position);
        SceneCamera& scene = city_.Camera();
        scene.Owner().SetPositionAndRotation(camera.Position, camera.Rotation);
        scene.fieldOfView = camera.FieldOfView;
        scene.aspect = camera.Aspect;
        scene.nearPlane = camera.Near;
        scene.farPlane = camera.Far;
    }

    CityRun city_;
    CityView view_;
    CityCamera camera_;
    float aspect_;
    MeshList list_;
};

int CountCars(const CityRun& city) { return Query<On<CarTag>>(city.Entities()).Count(); }

int RunHeadless(const PlayOptions& options) {
    using Time = std::chrono::steady_clock;
    constexpr int FramesASecond = 60;
    Game game(options);
    if (!game.Start()) return 1;
    Figures figures;
    for (int frame = 0; frame < options.Seconds * FramesASecond; ++frame) {
        const auto start = Time::now();
        game.Frame(1.0f / FramesASecond);
        figures.AddFrame(std::chrono::duration<double, std::milli>(Time::now() - start).count(), CountCars(game.City()));
    }
    if (!options.Picture.empty()) {
        const Window window = Window::Hidden();
        Renderer renderer(DrawingQuality{.ShadowPixels = 4096});
        game.Draw(renderer, options.Size);
        if (!renderer.Read().Save(options.Picture)) return 1;
    }
    return figures.Save(game.City(), options.Figures) ? 0 : 1;
}

// The last half second of frames, for who wants to know how smooth it is.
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

int RunInWindow(const PlayOptions& options) {
    Game game(options);
    Window window("A living city");
    Renderer renderer;
    if (!game.Start()) return 1;

    Input input;
    FrameCounter counter;
    bool showsHelp = true;
    for (auto last = std::chrono::steady_clock::now();;) {
        const auto now = std::chrono::steady_clock::now();
        const float seconds = std::chrono::duration<float>(now - last).count();
        last = now;
        counter.Add(seconds);

        input.BeginFrame();
        if (!window.Poll(input) || input.WasPressed(Key::Escape)) return 0;
        if (input.WasPressed(Letter('H'))) showsHelp = !showsHelp;
        if (input.WasPressed(Letter('P'))) game.City().Stage().Time.Scale = game.City().Stage().Time.Scale > 0 ? 0 : 1;
        for (size_t i = 0; i < std::min<size_t>(Layers().size(), 9); ++i) {
            if (input.WasPressed(Letter(static_cast<char>('1' + i)))) Layers()[i].IsOn = !Layers()[i].IsOn;
        }
        game.Eyes().Update(input, std::min(seconds, 0.1f), game.City().Entities());
        game.Frame(seconds);
        game.Draw(renderer, window.Size());
        if (showsHelp) {
            std::string layers;
            for (size_t i = 0; i < Layers().size(); ++i) layers += fmt::format("{} {}   ", i + 1, Layers()[i].Name);
            const std::string lines[] = {fmt::format("{:.0f} frames a second, {} cars", counter.Rate(), CountCars(game.City())),
                                         std::string(CityCamera::Help), fmt::format("P pause   H hides this   {}", layers)};
            Game::DrawLines(renderer, lines);
        }
        renderer.Show();
        window.Show();
    }
}

}  // namespace

int Play(std::span<const std::string> arguments) {
    PlayOptions options = Read(arguments);
    if (!options.Headless && !Window::HasDisplay()) {
        fmt::print("There is no display, so the city runs without a window.\n");
        options.Headless = true;
    }
    return options.Headless ? RunHeadless(options) : RunInWindow(options);
}

}  // namespace city
