#include "city/editor/view/EditCamera.h"

#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/render/Rgb.h"
#include "engine/scene/SceneObject.h"

namespace city {

EditCamera::EditCamera(SceneObject& object) : lens_(object.Add<SceneCamera>()) { object.SetTag("MainCamera"); }

void EditCamera::LookAt(const Vec3& point, float distance) {
    constexpr float Down = 70;
    flight_.LookFrom(point - FromEuler({Down, 0, 0}) * Forward * distance, 0, Down);
    MoveLens();
}

void EditCamera::Update(Input& input, float seconds, std::optional<Vec2> mouse) {
    constexpr float LongestMove = 0.1f;  // seconds: the camera does not leap after a slow frame
    const Vec2 turn = isFlying_ ? LookMotion(input) : Vec2(0);
    isFlying_ = input.IsHeld(MouseButton::Right) && (isFlying_ || (mouse && input.WasPressed(MouseButton::Right)));
    input.CursorLocked = isFlying_;
    if (isFlying_) {
        flight_.Update(input, std::min(seconds, LongestMove), noCars_, {turn, input.Wheel()});
    } else if (mouse) {
        const PointerRay ray = Ray(*mouse);
        const std::optional<Vec3> ground = ray.AtHeight(0), before = Ray(*mouse - input.MouseMotion()).AtHeight(0);
        const float reach = ground ? Distance(*ground, ray.Origin) : lens_->Owner().Position().y;
        if (input.Wheel() != 0) MoveBy(ray.Direction * (reach * (1 - std::pow(0.85f, input.Wheel()))));
        if (input.IsHeld(MouseButton::Middle) && ground && before) MoveBy(*before - *ground);
    }
    MoveLens();
}

void EditCamera::MoveBy(const Vec3& offset) {
    constexpr float Lowest = 2, Highest = 4000;
    const Camera view = flight_.View(/*aspect=*/1);
    const Vec3 position = view.Position + offset, angles = ToEuler(view.Rotation);
    if ((position.y < Lowest && offset.y < 0) || (position.y > Highest && offset.y > 0)) return;
    flight_.LookFrom(position, angles.y, std::remainder(angles.x, 360.0f));
}

void EditCamera::MoveLens() { flight_.Aim(*lens_); }

void EditCamera::ShowSky(bool isShown) { lens_->background = isShown ? std::nullopt : std::optional(Rgb(0x66804C)); }

PointerRay EditCamera::Ray(Vec2 pixel) const {
    const ViewRay ray = lens_->RayThroughScreen(pixel);
    return {ray.Origin, ray.Direction};
}

PointerRay EditCamera::Middle() const { return Ray(Vec2(lens_->PixelSize()) / 2.0f); }

float EditCamera::MetresOfAPixel(const Vec3& point) const {
    const Camera view = lens_->View();
    return 2 * view.HalfHeightAt(std::abs(view.ToViewport(point).z)) / static_cast<float>(lens_->PixelSize().y);
}

}  // namespace city
