/*
 * Joins a running city with the camera that looks at it. The constructor picks a camera of the
 * scene's file or one steered by input, and Start must succeed before the first Frame. In each
 * frame the camera moves first, Look passes its place on to the city, and then the city lives on.
 */
#include "Game.h"

#include "city/core/CullConfig.h"
#include "city/vehicles/Components.h"
#include "engine/base/Commands.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/window/Renderer.h"

namespace city {

struct TrafficFiguresSystem;

namespace {

// Begins at the outer end of the street, 2 to the right of it, and looks back. With Street = (10,
// 0, 0) the start is Crossing + (10, 0, 2) and the yaw is -90, towards negative x.
CityCamera CameraFor(const StartView& view, const CitySights& city) {
    // Over a street, and towards the crossing.
    const Vec3 away = Normalized(city.Street), right(-away.z, 0, away.x);
    const Vec3 begin = city.Crossing + city.Street + right * 2.0f;
    const float yaw = std::atan2(-away.x, -away.z) * RadiansToDegrees;

    using enum StartView::Kind;
    CityCamera camera;
    if (view.Is == Given) camera.LookFrom(view.Position, view.Turn, view.Down);
    else if (view.Is == Above) camera.LookFrom(city.Middle + Vec3(0, 0.75f, -1.05f) * city.Radius, 0, 38);
    else if (view.Is == Crossing) camera.LookFrom(begin + away * 8.0f + Up * 11.0f, yaw - 9, 25);
    else camera.LookFrom(begin + away * 40.0f + Up * 7.5f, yaw, 10);
    // Car has no branch above, so it starts with the view over the street until there is a car to
    // follow.
    if (view.Is == Car) camera.FollowCars();
    return camera;
}

// Divides as floats; with whole numbers 1280 by 720 would give 1.
float AspectOf(Int2 size) { return static_cast<float>(size.x) / static_cast<float>(size.y); }

}  // namespace

Game::Game(const PlayOptions& options)
    : city_(options.Scene, [&](CityPlan& plan) { options.Plan.WriteInto(plan); }),
      isCounted_(!options.Fast),
      aspect_(AspectOf(options.Size)) {
    const CityBuilder* builder = city_.Builder();
    // Compares with a plan in which nothing but AllLives is set, so that this one option is
    // accepted without a builder.
    if (!builder && options.Plan != PlanOptions{.AllLives = options.Plan.AllLives})
        throw UsageError(fmt::format("The options of a city do not apply to {}, which has no CityBuilder", options.Scene));
    camera_ = CameraFor(options.View, builder ? builder->Sights() : CitySights::Of(city_.Stage().ActiveScene().Roots()));
    // A camera that the builder added itself does not count as one of the scene's file.
    if (!builder || !builder->HasAddedCamera()) ownCamera_ = SceneCamera::Main(city_.Stage());
    if (builder && !ownCamera_) city_.Culling().ignoreY = true;  // it lives below the camera, however high that flies
    Look();
}

bool Game::Start() {
    if (!city_.Start()) return false;
    if (isCounted_) World::Default().CreateSystem<TrafficFiguresSystem>();
    camera_.Update(Input(), 0, city_.Entities());  // finds the car to follow
    return true;
}

Camera Game::View() const { return ownCamera_ ? ownCamera_->View() : camera_.View(aspect_); }

// A scene without a builder gets no cull point. Where the file has a camera of its own, that one
// is left in place and only its aspect is set.
void Game::Look() {
    if (ownCamera_) ownCamera_->aspect = aspect_;
    if (!city_.Builder()) return;
    const Camera camera = View();
    city_.SetCullPoint(camera.Position);
    if (ownCamera_) return;
    SceneCamera& scene = city_.Camera();
    scene.Owner().SetPositionAndRotation(camera.Position, camera.Rotation);
    scene.fieldOfView = camera.FieldOfView;
    scene.aspect = camera.Aspect;
    scene.nearPlane = camera.Near;
    scene.farPlane = camera.Far;
}

void Game::Frame(float seconds) {
    constexpr float LongestMove = 0.1f;  // seconds: the camera does not leap after a slow frame
    camera_.Update(Input::Current(), std::min(seconds, LongestMove), city_.Entities());
    Look();
    // The city gets the full time, even where the camera's was cut to 0.1 s.
    city_.Frame(seconds);
}

void Game::Draw(Renderer& renderer, Int2 size, std::span<const std::string> lines) {
    aspect_ = AspectOf(size);
    renderer.Draw(city_.Stage(), size, lines);
}

int Game::CountCars() const { return Query<On<CarTag>>(city_.Entities()).Count(); }

}  // namespace city
