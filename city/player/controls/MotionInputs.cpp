/*
 * Turns keys, mouse, pad and the sticks on the screen into what a player wants: a way to walk, a
 * direction or place to fire at, and steering with throttle. Ways lie on the ground, x across and
 * z ahead, while driving input holds steering in x and throttle in y. Classes with an InputManager
 * ask its left stick first and fall back to the keys while it rests. KeyboardInputManager stands
 * apart: in each frame it tells its listeners which of their keys went down, are held or came up.
 */
#include "city/player/MotionInputs.h"

#include "city/core/Trackers.h"
#include "city/player/ScreenControls.h"
#include "city/vehicles/Components.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

constexpr int LeftStick = 0, RightStick = 1;

Vec3 KeysOfWay() {
    const Input& input = Input::Current();
    const Vec3 way(input.Axis("Horizontal"), 0, input.Axis("Vertical"));
    // Two full axes, (1, 0, 1), have the length 1.41 and become (0.71, 0, 0.71). A half push of
    // 0.5 is divided by 1 and keeps its slow pace.
    return way / std::max(1.0f, Length(way));  // nobody runs faster across than ahead
}

// Positive from z towards x, as a turn about y.
float SignedAngle(const Vec3& from, const Vec3& to) {
    const float lengths = std::sqrt(LengthSquared(from) * LengthSquared(to));
    // A vector without length has no direction, and dividing by it would give NaN.
    if (lengths < 1e-15f) return 0;
    // Rounding can lift the quotient a hair above 1, where acos gives NaN, hence the clamp.
    const float angle = std::acos(std::clamp(Dot(from, to) / lengths, -1.0f, 1.0f)) * RadiansToDegrees;
    return Cross(from, to).y < 0 ? -angle : angle;
}

// The keys work beside the controls on the screen.
Vec3 StickOr(const InputManager& controls, const Vec3& keys) {
    const Vec3 stick = controls.GetMove(LeftStick);
    // The two never add up: the least tilt of the stick silences the keys.
    return stick == Zero ? keys : stick;
}

Vec2 PedalsAndWheel() {
    const Input& input = Input::Current();
    // Not shortened as in KeysOfWay, since full lock and full throttle may go together.
    return {input.Axis("Horizontal"), input.Axis("Pedals")};
}

bool BrakesBy(const InputManager& controls) { return controls.Brake() || Input::Current().IsHeld("Jump"); }

// How far a driver looks aside. He does not want to drive there.
float GlanceOf(const SceneCamera& camera) {
    const auto* director = camera.Owner().Get<CameraDirector>();
    const auto* behindTheCar = director ? dynamic_cast<const ChaseCamera*>(director->Live()) : nullptr;
    // Other cameras than the chase camera know no glance and count as 0.
    return behindTheCar ? behindTheCar->Glance() : 0;
}

bool IsPlayerInCar() {
    const World* world = World::FindDefault();
    return world && !Query<On<PlayerTag, CarTag>>(world->Entities()).IsEmpty();
}

Vec3 FireAtDesk(const SceneCamera& camera) {
    // The result is a direction for the pad but a place in the world for the mouse. ShootsByPad
    // tells which of the two is meant.
    return ShootsByPad() ? TurnedWithCamera(camera, Forward) : FindUnderMouse(camera).Place;
}

}  // namespace

bool ShootsByPad() {
    const Input& input = Input::Current();
    const PadButton shoots = IsPlayerInCar() ? PadButton::RightShoulder : PadButton::RightTrigger;
    // Firing moves to the shoulder button in a car. The mouse wins when both are held.
    return input.IsHeld(shoots) && !input.IsHeld(MouseButton::Left);
}

Vec3 TurnedWithCamera(const SceneCamera& camera, const Vec3& direction) {
    // Only the turn about y counts, so a camera that looks down does not push the way into the
    // ground.
    return AngleAxis(camera.Owner().EulerAngles().y, Up) * direction;
}

// On foot

Vec3 MobileMotionInput::MovementInput() const { return StickOr(*inputManager_, KeysOfWay()); }
Vec3 MobileMotionInput::FireInput() const { return inputManager_->GetMove(RightStick); }

Vec3 TopDownMobileMotionInput::MovementInput() const {
    return TurnedWithCamera(*mainCamera_, StickOr(*inputManager_, KeysOfWay()));
}
Vec3 TopDownMobileMotionInput::FireInput() const { return inputManager_->GetMove(RightStick); }

Vec3 PcMotionInput::MovementInput() const { return KeysOfWay(); }
Vec3 PcMotionInput::FireInput() const { return FireAtDesk(*mainCamera_); }

Vec3 TopDownPCMotionInput::MovementInput() const { return TurnedWithCamera(*mainCamera_, KeysOfWay()); }

// In a car

Vec2 DriveTowards(const Vec3& stick, const Vec3& forward) {
    constexpr float ForwardAngle = 100, FullLock = 90;  // degrees between the stick and the car
    const float ahead = SignedAngle(forward, stick);
    // The limit lies beyond 90 degrees, so a stick straight across still drives ahead at full
    // lock.
    const bool backsUp = std::abs(ahead) >= ForwardAngle;
    // Backing is measured from the tail, with the sign turned round. A stick 170 degrees to the
    // right of the nose lies 10 degrees off the tail, which gives 10 / 90 = 0.11 to the right and
    // a negative throttle.
    const float turn = backsUp ? -SignedAngle(-forward, stick) : ahead;
    return {std::clamp(turn / FullLock, -1.0f, 1.0f), backsUp ? -Length(stick) : Length(stick)};
}

Vec2 MobileCarMotionInput::GetMovementInput(const Vec3&) const {
    const Vec3 stick = inputManager_->GetMove(LeftStick);
    // The stick works as wheel and pedals here, whichever way the car points.
    return stick == Zero ? PedalsAndWheel() : Vec2(stick.x, stick.z);
}
Vec3 MobileCarMotionInput::FireInput() const { return inputManager_->GetMove(RightStick); }
bool MobileCarMotionInput::Brake() const { return BrakesBy(*inputManager_); }

Vec2 TopDownMobileCarMotionInput::GetMovementInput(const Vec3& forward) const {
    const Vec3 stick = inputManager_->GetMove(LeftStick);
    if (stick == Zero) return PedalsAndWheel();
    const Vec3 seen = TurnedWithCamera(*mainCamera_, stick);
    // The glance is taken out after the turn with the camera. Otherwise looking 30 degrees aside
    // with the stick straight up would steer the car there.
    return DriveTowards(AngleAxis(-GlanceOf(*mainCamera_), Up) * seen, forward);
}
Vec3 TopDownMobileCarMotionInput::FireInput() const { return inputManager_->GetMove(RightStick); }
bool TopDownMobileCarMotionInput::Brake() const { return BrakesBy(*inputManager_); }

Vec2 TopDownOrbitalMobileCarMotionInput::GetMovementInput(const Vec3& forward) const {
    const Vec3 stick = inputManager_->GetMove(LeftStick);
    // The stick is not turned here. Its JoystickDecorator does that when relativeCamera is set,
    // and a second turn would lead astray.
    return stick == Zero ? PedalsAndWheel() : DriveTowards(stick, forward);
}
Vec3 TopDownOrbitalMobileCarMotionInput::FireInput() const { return inputManager_->GetMove(RightStick); }
bool TopDownOrbitalMobileCarMotionInput::Brake() const { return BrakesBy(*inputManager_); }

Vec2 PcCarMotionInputBase::GetMovementInput(const Vec3&) const { return PedalsAndWheel(); }
bool PcCarMotionInputBase::Brake() const { return Input::Current().IsHeld("Jump"); }

Vec3 TopDownPCCarMotionInput::FireInput() const { return FireAtDesk(*mainCamera_); }

// Single keys

COMPONENT(KeyboardInputManager) { field.Inject<&KeyboardInputManager::Construct>(); }

void KeyboardInputManager::Construct(IInputSettings& inputSettings) {
    // Asks for the platform, not for InputMobilePlatform, by which UIManagerCity lays out the
    // screen.
    if (inputSettings.CurrentMobilePlatform()) SetEnabled(false);
}

void KeyboardInputManager::AddListener(IKeyListener& listener, Key key, KeyEventType keyEventType) {
    // Nothing looks for duplicates: who is added twice for a key is told twice. Only the pointer
    // is kept, so a listener has to remove itself before it goes.
    listeners_[static_cast<size_t>(keyEventType)].push_back({key, &listener});
}

void KeyboardInputManager::RemoveListener(IKeyListener& listener, Key key, KeyEventType keyEventType) {
    std::vector<Entry>& entries = listeners_[static_cast<size_t>(keyEventType)];
    const auto found =
        std::ranges::find_if(entries, [&](const Entry& entry) { return entry.Key == key && entry.Listener == &listener; });
    // Takes out one entry at most, and an unknown pair is passed over.
    if (found != entries.end()) entries.erase(found);
}

void KeyboardInputManager::OnFrame() {
    const Input& input = Input::Current();
    const auto report = [&](KeyEventType event, const auto& happened) {
        // A copy: listeners may come and go meanwhile.
        const std::vector<Entry> entries = listeners_[static_cast<size_t>(event)];
        for (const Entry& entry : entries)
            if (happened(entry.Key)) entry.Listener->Raise(entry.Key);
    };
    // Each report copies its own list when it begins, so a listener added for Pressing during Down
    // is already heard in the same frame.
    report(KeyEventType::Down, [&](Key key) { return input.WasPressed(key); });
    report(KeyEventType::Pressing, [&](Key key) { return input.IsHeld(key); });
    report(KeyEventType::Up, [&](Key key) { return input.WasReleased(key); });
}

}  // namespace city
