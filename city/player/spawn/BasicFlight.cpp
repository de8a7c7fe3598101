/*
 * Flies a free camera through the city by keys, mouse or sticks. Each frame turns and moves the
 * object first, then corrects the whole movement against houses, the ground and the city's sights.
 * Initialize supplies the sticks, and without them the keys still work. The factory at the end
 * copies the camera prefab to a given place.
 */
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/player/PlayerSpawn.h"
#include "engine/base/Damping.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(BasicFlight) {
    field("moveSpeed", &BasicFlight::moveSpeed).Range(0, 1000).Unit("m/s");
    // This is the speed of tilting up and down. Rising with Space goes at moveSpeed or boostSpeed.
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
    keys.KeyHint("Right mouse|Right stick", "Look around");
    keys.KeyHint("A D", "Turn");
    keys.KeyHint("Space", "Rise");
    keys.KeyHint("Arrows", "Tilt");
    keys.KeyHint("Shift", "Fast");
    keys.KeyHint("Esc", "Menu");
    self.keys = keys.Panel();
}

// Along a wall it slides.
static Vec3 BeforeHouses(const Vec3& from, Vec3 to) {
    constexpr float Radius = 0.5f;
    const QueryFilter houses{.Layers = Layers::MaskOf("Default"), .Triggers = false};
    for (int wall = 0; wall < 2; ++wall) {  // two of them make a corner
        // A sphere is swept along the path, so the camera keeps some room from the walls.
        const std::vector<Hit> hits = CastSphereAll(from, Radius, to - from, Distance(from, to), houses);
        if (hits.empty() || hits.front().Distance == 0) return to;  // from within a house it may leave
        // Removes the part of the step that goes into the wall. A step of (3, 0, 4) against a wall
        // with normal (0, 0, -1) has a dot product of -4 and becomes (3, 0, 0).
        to -= hits.front().Normal * Dot(to - from, hits.front().Normal);
    }
    // Reached only after two walls. If the remaining step still crosses something, the camera
    // stays where it was.
    return CastLine(from, to, houses) ? from : to;
}

void BasicFlight::Initialize(const IMotionInput& sticks) {
    // Only the address is kept, so the input must outlive this object.
    sticks_ = &sticks;
    keys->Owner().SetActive(false);
}

void BasicFlight::OnFrame() {
    constexpr float Lowest = 1;  // metres above the ground
    const Input& keys = Input::Current();
    const float seconds = GetStage().Time.Now().Delta;
    const float way = (keys.IsHeld(Key::Shift) ? boostSpeed : moveSpeed) * seconds;

    SceneObject& self = Owner();
    // Taken before any movement, so the step by keys and the one by sticks are checked together as
    // one path.
    const Vec3 before = self.Position();
    // The turn stands on the left and goes around the world's upright axis, while tilt and bank
    // stand on the right and go around the camera's own axes. Swapping them would make A and D
    // turn askew once the camera is tilted.
    self.SetRotation(AngleAxis(keys.Axis(Key::A, Key::D) * turnSpeed * seconds, Up) * self.Rotation() *
                     FromEuler({keys.Axis(Key::Down, Key::Up) * liftSpeed * seconds, 0,
                                keys.Axis(Key::Right, Key::Left) * bankSpeed * seconds}));
    const float rise = keys.IsHeld(Key::Space) ? 1.0f : 0.0f;
    self.SetPosition(self.Position() + (self.Forward() * keys.Axis(Key::S, Key::W) + self.Up() * rise) * way);
    if (sticks_) MoveBySticks(way, seconds);
    // The height limit comes after the houses, so sliding along a wall can't end below it.
    const Vec3 place = BeforeHouses(before, self.Position()), above(place.x, std::max(place.y, Lowest), place.z);
    // Without a world or a city layout, only houses and the ground limit the flight.
    const auto* city = World::FindDefault() ? World::Default().Entities().TrySingle<CityLayoutReference>() : nullptr;
    self.SetPosition(city ? city->Layout->Sights.StayNear(before, above) : above);
}

void BasicFlight::Turn(Vec2 degrees) {
    constexpr float Steepest = 85;
    const Vec3 angles = ToEuler(Owner().Rotation());
    // DeltaAngle brings the angle to a signed one before the clamp: 350 becomes -10, and looking
    // up by 5 more gives -15. Clamping 350 directly would throw the view down to 85.
    const float down = std::clamp(DeltaAngle(0, angles.x) - degrees.y, -Steepest, Steepest);
    Owner().SetRotation(FromEuler({down, angles.y + degrees.x, 0}));
}

void BasicFlight::MoveBySticks(float way, float seconds) {
    SceneObject& self = Owner();
    const Vec3 move = sticks_->MovementInput(), turn = sticks_->FireInput() * (turnSpeed * seconds);
    self.SetPosition(self.Position() + (self.Forward() * move.z + self.Right() * move.x) * way);
    // Turn sets the bank to 0, so calling it with the stick at rest would level the camera every
    // frame and undo the arrow keys.
    if (turn != Zero) Turn({turn.x, turn.z});
}

SceneObject& FreeFlyCameraFactory::Spawn(const Vec3& position, const Quat& rotation) const {
    SceneObject& camera = GetStage().Copy(freeFlyCameraPrefab->Owner());
    camera.SetPositionAndRotation(position, rotation);
    return camera;
}

}  // namespace city
