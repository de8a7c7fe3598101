/*
 * Moves the object that carries the camera, in one mover by keys and the view's edges, in the
 * other by dragging. Both work out an offset for the current frame and pass it to
 * ChangeOriginPos(), which applies it whole or, outside the bounds, not at all. Zooming is
 * separate: it scales the camera's local position and leaves the carrier where it is, so the
 * bounds don't affect it.
 */
#include "city/demos/tiles/TileGameCamera.h"

#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city::tiles {

COMPONENT(CameraMapBounds) { field("mapSize", &CameraMapBounds::mapSize).Range(1, 100000).Unit("m"); }

COMPONENT(CameraMoverBase) {
    field("mapBounds", &CameraMoverBase::mapBounds).Help("The view's middle stays inside. None: it goes anywhere");
    field("originCameraObject", &CameraMoverBase::originCameraObject).Help("Is moved, and carries the camera");
}

COMPONENT(CameraMover) {
    field.Base<CameraMoverBase>();
    field("maxSpeed", &CameraMover::maxSpeed).Range(0, 1000).Unit("m/s").Help("Right at the edge of the view");
    field("minSpeed", &CameraMover::minSpeed).Range(0, 1000).Unit("m/s").Help("Where the edge begins");
    field("maxViewportOffset", &CameraMover::maxViewportOffset).Range(0.001, 0.5).Help("The edge, as a share of the view");
}

COMPONENT(CameraMobileMover) {
    field.Base<CameraMoverBase>();
    field("sensivity", &CameraMobileMover::sensivity).Range(1, 100000).Help("Pixels of a drag for each metre in a frame");
}

bool CameraMapBounds::IsAvailable(const Vec3& position) const {
    // Measured in the object's own space, so the rectangle turns with it, and height plays no
    // part. With a size of 50, a local x of 25 is still inside.
    const Vec3 local = glm::abs(Owner().ToLocal(position));
    return local.x <= mapSize.x / 2 && local.z <= mapSize.y / 2;
}

void CameraMoverBase::ChangeOriginPos(const Vec3& offset) {
    const Vec3 position = originCameraObject->Position() + offset;
    // A diagonal offset that leaves the map on one axis is dropped on both. The mouse passes its
    // axes one by one, and so can still slide along a border.
    if (!mapBounds || mapBounds->IsAvailable(position)) originCameraObject->SetPosition(position);
}

float CameraMover::GetSpeed(float value) const {
    const float share = std::abs(value);
    // Folds the far edge onto the near one. With an edge of 0.05, both 0.025 and 0.975 are 0.025
    // from the border, a nearness of 0.5, which gives 22.5 between speeds 5 and 40. Beyond the
    // border the clamp holds it at maxSpeed.
    const float fromEdge = share > 1 - maxViewportOffset ? 1 - share : share;
    const float nearness = std::clamp((maxViewportOffset - fromEdge) / maxViewportOffset, 0.0f, 1.0f);
    return Lerp(minSpeed, maxSpeed, nearness);
}

void CameraMover::MoveByKeys() {
    const Input& input = Input::Current();
    const Vec3 way(input.Axis(Key::A, Key::D), 0, input.Axis(Key::S, Key::W));
    // Two keys give a length of about 1.41 and are scaled back to 1, so diagonals are no faster.
    if (way != Zero) ChangeOriginPos(way / std::max(1.0f, Length(way)) * (maxSpeed * GetStage().Time.Now().Delta));
}

void CameraMover::Zoom(SceneObject& camera, float notches) {
    constexpr float Nearest = 0.3f, PerNotch = 1.15f;
    // One notch forward divides the distance by 1.15, from 1 to about 0.87. At either limit the
    // distance stays as it was, and the camera isn't touched.
    const float before = std::exchange(distance_, std::clamp(distance_ / std::pow(PerNotch, notches), Nearest, 1.0f));
    if (distance_ != before) camera.SetLocalPosition(camera.LocalPosition() * (distance_ / before));
}

void CameraMover::OnFrame() {
    MoveByKeys();
    constexpr float NotchesOfStick = 12;  // a second
    const float tilt = WithDeadZone(Input::Current().Stick(PadStick::Right)).y;
    // Handled before the mouse, since the returns below would otherwise cut off a pad player. Full
    // tilt for half a second makes 6 notches.
    if (SceneCamera* eye = SceneCamera::Main(GetStage()))
        Zoom(eye->Owner(), tilt * NotchesOfStick * GetStage().Time.Now().Delta);
    constexpr float MaxGameViewOffset = 0.1f;  // so far outside of the view the mouse is elsewhere
    const std::optional<Vec2> mouse = Input::Current().MousePosition();
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!mouse || !camera || ui::ElementAt(*mouse)) return;
    Zoom(camera->Owner(), Input::Current().Wheel());
    const Vec2 place = *mouse / Vec2(camera->PixelSize());
    const float seconds = GetStage().Time.Now().Delta;
    // Both axes are checked before either moves, so a mouse far off to one side doesn't scroll the
    // other way.
    for (const int axis : {0, 1}) {
        if (std::abs(place[axis] - 0.5f) > 0.5f + MaxGameViewOffset) return;
    }
    for (const int axis : {0, 1}) {
        const Vec3 way = (axis == 0 ? Right : Forward) * (GetSpeed(place[axis]) * seconds);
        if (place[axis] < maxViewportOffset) ChangeOriginPos(-way);
        if (place[axis] > 1 - maxViewportOffset) ChangeOriginPos(way);
    }
}

void CameraMobileMover::OnFrame() {
    for (const PointerReport& report : Input::Current().PointerReports()) {
        using enum PointerReport::Kind;
        // The first finger down beside the interface owns the drag; others are ignored until it
        // ends.
        if (report.What == Down && !drag_ && !ui::ElementAt(report.Position)) {
            drag_ = {report.Pointer, report.Position, report.Position};
            PointerPos = report.Position;
        } else if (drag_ && report.Pointer == drag_->Pointer) {
            drag_->To = report.Position;
            if (report.What != Move) drag_.reset();
        }
    }
    if (!drag_) return;
    // Measured from where the finger went down, not from the last frame: held 200 pixels to the
    // right, it moves the view 0.2 metres each frame at a sensivity of 1000.
    const Vec2 way = (drag_->To - drag_->From) / sensivity;
    ChangeOriginPos({way.x, 0, way.y});
}

}  // namespace city::tiles
