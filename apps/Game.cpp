#include "Game.h"

#include "city/core/CullConfig.h"
#include "city/vehicles/Components.h"
#include "engine/base/Commands.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/frame/SceneCamera.h"
#include "engine/render/DebugLayers.h"
#include "engine/render/Font.h"
#include "engine/window/Renderer.h"

#include <charconv>

namespace city {

struct TrafficFiguresSystem;

namespace {

CityCamera CameraFor(const std::string& view, const CitySights& city) {
    CityCamera camera;
    if (view == "above") {
        camera.LookFrom(city.Middle + Vec3(0, 0.75f, -1.05f) * city.Radius, 0, 38);
    } else if (view == "crossing" || view == "street" || view == "car") {
        // Over a street, and towards the crossing.
        const Vec3 away = Normalized(city.Street), right(-away.z, 0, away.x);
        const Vec3 begin = city.Crossing + city.Street;
        const float yaw = std::atan2(-away.x, -away.z) * RadiansToDegrees;
        if (view == "crossing") camera.LookFrom(begin + away * 8.0f + right * 2.0f + Up * 11.0f, yaw - 9, 25);
        else camera.LookFrom(begin + away * 40.0f + right * 2.0f + Up * 7.5f, yaw, 10);
    } else {
        float numbers[5];
        const char *at = view.data(), *end = at + view.size();
        for (float& number : numbers) {
            const auto [next, error] = std::from_chars(at, end, number);
            const bool isLast = &number == &numbers[4];
            if (error != std::errc() || (isLast ? next != end : next == end || *next != ','))
                throw UsageError(fmt::format("--view takes above, crossing, street, car or X,Y,Z,TURN,DOWN, not \"{}\"", view));
            at = next + 1;
        }
        camera.LookFrom({numbers[0], numbers[1], numbers[2]}, numbers[3], numbers[4]);
    }
    return camera;
}

float AspectOf(Int2 size) { return static_cast<float>(size.x) / static_cast<float>(size.y); }

void DrawLines(Renderer& renderer, std::span<const std::string> lines) {
    constexpr float Height = 12, Step = 20;
    DrawList glass;
    float y = 16;
    for (const std::string& line : lines) {
        glass.Text({12 + TextWidth(line) * Height / 2, y, 0}, line, Rgb(0xFFFFFF), Height);
        y += Step;
    }
    renderer.DrawOnGlass(glass);
}

}  // namespace

Game::Game(const PlayOptions& options)
    : city_(options.Plan),
      isCounted_(!options.Fast),
      camera_(CameraFor(options.View, CitySights::Of(city_.Stage()))),
      aspect_(AspectOf(options.Size)) {
    if (!options.Headless || !options.Picture.empty()) view_.emplace(city_.Stage());
    city_.Culling().ignoreY = true;  // it lives below the camera, however high that flies
    Look();
}

bool Game::Start() {
    if (!city_.Start()) return false;
    if (isCounted_) World::Default().CreateSystem<TrafficFiguresSystem>();
    return true;
}

void Game::Look() {
    const Camera camera = camera_.View(aspect_);
    city_.SetCullPoint(camera.Position);
    SceneCamera& scene = city_.Camera();
    scene.Owner().SetPositionAndRotation(camera.Position, camera.Rotation);
    scene.fieldOfView = camera.FieldOfView;
    scene.aspect = camera.Aspect;
    scene.nearPlane = camera.Near;
    scene.farPlane = camera.Far;
}

void Game::Frame(float seconds) {
    Look();
    city_.Frame(seconds);
}

void Game::Draw(Renderer& renderer, Int2 size, std::span<const std::string> lines) {
    aspect_ = AspectOf(size);
    const Camera camera = camera_.View(aspect_);
    const Clock& clock = city_.Stage().Time;
    list_.Begin(camera, {}, renderer.Quality().ShadowPixels);
    view_->AddTo(list_, city_.Entities(), clock.Now().Elapsed, clock.FixedStep);
    renderer.Draw(list_, size);

    LayerCanvas canvas{.Lines = {lines.begin(), lines.end()}};
    for (const DebugLayer& layer : DebugLayers()) {
        if (layer.IsOn) layer.Draw(canvas, World::Default(), camera);
    }
    if (!canvas.Shapes.IsEmpty()) renderer.Draw(canvas.Shapes, camera);
    if (!canvas.Lines.empty()) DrawLines(renderer, canvas.Lines);
}

int Game::CountCars() const { return Query<On<CarTag>>(city_.Entities()).Count(); }

}  // namespace city
