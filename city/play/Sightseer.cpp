#include "city/play/Sightseer.h"

#include "city/core/CopyTransform.h"
#include "city/core/CullComponents.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Trackers.h"
#include "city/ground/CityLayout.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city {

COMPONENT(Sightseer) {}
COMPONENT(CullPointCarrier) { field.Order(1); }  // after whatever moves its object

namespace {

// A drag that begins beside the interface takes the cursor until it ends.
CityCamera::Mouse TakeMouse(Input& input, float seconds) {
    const bool isPressed = input.WasPressed(MouseButton::Left) || input.WasPressed(MouseButton::Right);
    const bool isHeld = input.IsHeld(MouseButton::Left) || input.IsHeld(MouseButton::Right);
    const Vec2 turn = (input.CursorLocked ? LookMotion(input) : Vec2(0)) + StickLook(input) * seconds;
    const bool isOurs = input.CursorLocked || ((isPressed || input.Wheel() != 0) && !ui::IsPointerOverElement());
    input.CursorLocked = isOurs && isHeld;
    return {turn, isOurs ? input.Wheel() : 0};
}

}  // namespace

void Sightseer::LookFrom(const StartView& view, const CitySights& sights) {
    // Over a street, and towards the crossing.
    const Vec3 away = Normalized(sights.Street), right(-away.z, 0, away.x);
    const Vec3 begin = sights.Crossing + sights.Street + right * 2.0f;
    const float yaw = std::atan2(-away.x, -away.z) * RadiansToDegrees;

    camera_.StayNear(sights);
    using enum StartView::Kind;
    if (view.Is == Given) camera_.LookFrom(view.Position, view.Turn, view.Down);
    else if (view.Is == Above) camera_.LookFrom(sights.Middle + Vec3(0, 0.75f, -1.05f) * sights.Radius, 0, 38);
    else if (view.Is == Crossing) camera_.LookFrom(begin + away * 8.0f + Up * 11.0f, yaw - 9, 25);
    else camera_.LookFrom(begin + away * 40.0f + Up * 7.5f, yaw, 10);
    if (view.Is == Car) camera_.FollowCars();
    MoveCamera();
}

void Sightseer::OnStart() {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    player_ = entities.Create(PlayerTag{}, CopyTransformFromSceneObject{});
    AttachAtObject(entities, player_, Owner());
}

// The world may outlive the scene.
void Sightseer::OnDestroy() {
    if (World* world = World::FindDefault()) world->Entities().Destroy(player_);
}

void Sightseer::OnFrame() {
    constexpr float LongestMove = 0.1f;  // seconds: the camera does not leap after a slow frame
    Input& input = Input::Current();
    World* world = World::FindDefault();
    if (!world) return;
    const float seconds = std::min(GetStage().Time.Now().UnscaledDelta, LongestMove);
    camera_.Update(input, seconds, world->Entities(), TakeMouse(input, seconds));
    MoveCamera();

    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextShot_ && !input.WasPressed(Key::B)) return;
    if (now >= nextShot_) nextShot_ = INFINITY;
    Shoot();
}

void Sightseer::ShootIn(double seconds) { nextShot_ = GetStage().Time.Now().Elapsed + seconds; }

void Sightseer::Shoot() const {
    constexpr float Farthest = 200;
    const ViewRay view = Ref(Owner().Get<SceneCamera>())->RayThroughViewport(Vec2(0.5f));
    const std::optional<Hit> hit = CastRay(view.Origin, view.Direction, Farthest);
    if (hit) AreaTriggerUtils::CreateScaryTrigger(World::Default(), hit->Point, {.Distance = AreaTriggerUtils::ShotFrightens});
}

void Sightseer::OnDisable() { Input::Current().CursorLocked = false; }

void Sightseer::MoveCamera() { camera_.Aim(*Ref(Owner().Get<SceneCamera>())); }

void CullPointCarrier::OnFrame() {
    World* world = World::FindDefault();
    if (!world) return;
    Query<LocalTransform, On<CullPointTag>>(world->Entities()).Each([&](LocalTransform& at) {
        at.Position = Owner().Position();
    });
}

}  // namespace city
