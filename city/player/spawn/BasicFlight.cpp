#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/player/PlayerSpawn.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(BasicFlight) {
    field("moveSpeed", &BasicFlight::moveSpeed).Range(0, 1000).Unit("m/s");
    field("liftSpeed", &BasicFlight::liftSpeed).Range(0, 360).Unit("°/s");
    field("turnSpeed", &BasicFlight::turnSpeed).Range(0, 360).Unit("°/s");
    field("boostSpeed", &BasicFlight::boostSpeed).Range(0, 1000).Unit("m/s").Help("With Shift");
    field("keys", &BasicFlight::keys).Hidden();
    field("bankSpeed", &BasicFlight::bankSpeed).Range(0, 360).Unit("°/s");
}
COMPONENT(FreeFlyCameraFactory) { field("freeFlyCameraPrefab", &FreeFlyCameraFactory::freeFlyCameraPrefab); }

SCREEN(BasicFlight) {
    const ui::Box keys = screen.Keys();
    keys.KeyHint("W S", "Fly");
    keys.KeyHint("A D", "Turn");
    keys.KeyHint("Space", "Rise");
    keys.KeyHint("Arrows", "Tilt");
    keys.KeyHint("Shift", "Fast");
    keys.KeyHint("Esc", "Menu");
    self.keys = keys.Panel();
}

void BasicFlight::Initialize(const IMotionInput& sticks) {
    sticks_ = &sticks;
    keys->Owner().SetActive(false);
}

void BasicFlight::OnFrame() {
    constexpr float Lowest = 1;  // metres above the ground
    const Input& keys = Input::Current();
    const float seconds = GetStage().Time.Now().Delta;
    const float way = (keys.IsHeld(Key::Shift) ? boostSpeed : moveSpeed) * seconds;

    SceneObject& self = Owner();
    const Vec3 before = self.Position();
    self.SetRotation(AngleAxis(keys.Axis(Key::A, Key::D) * turnSpeed * seconds, Up) * self.Rotation() *
                     FromEuler({keys.Axis(Key::Down, Key::Up) * liftSpeed * seconds, 0,
                                keys.Axis(Key::Right, Key::Left) * bankSpeed * seconds}));
    const float rise = keys.IsHeld(Key::Space) ? 1.0f : 0.0f;
    self.SetPosition(self.Position() + (self.Forward() * keys.Axis(Key::S, Key::W) + self.Up() * rise) * way);
    if (sticks_) MoveBySticks(way, seconds);
    const Vec3 place = self.Position(), above(place.x, std::max(place.y, Lowest), place.z);
    const auto* city = World::FindDefault() ? World::Default().Entities().TrySingle<CityLayoutReference>() : nullptr;
    self.SetPosition(city ? city->Layout->Sights.StayNear(before, above) : above);
}

// They keep the horizon level.
void BasicFlight::MoveBySticks(float way, float seconds) {
    SceneObject& self = Owner();
    const Vec3 move = sticks_->MovementInput(), turn = sticks_->FireInput() * (turnSpeed * seconds);
    self.SetPosition(self.Position() + (self.Forward() * move.z + self.Right() * move.x) * way);
    if (turn == Zero) return;
    const Vec3 angles = ToEuler(self.Rotation() * FromEuler({-turn.z, turn.x, 0}));
    self.SetRotation(FromEuler({angles.x, angles.y, 0}));
}

SceneObject& FreeFlyCameraFactory::Spawn(const Vec3& position, const Quat& rotation) const {
    SceneObject& camera = GetStage().Copy(freeFlyCameraPrefab->Owner());
    camera.SetPositionAndRotation(position, rotation);
    return camera;
}

}  // namespace city
