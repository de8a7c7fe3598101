/*
 * Turns keys, mouse, pad and screen buttons into the few wishes the tile game asks about, and
 * screen positions into points on the ground. The desktop version reads the device at the moment
 * it is asked. The mobile one stores button clicks in flags until the late frame clears them, so
 * they have to be read before that.
 */
#include "city/demos/tiles/TileGameInput.h"

#include "city/demos/tiles/TileGameCamera.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"

namespace city::tiles {

COMPONENT(TileGameInput) {}
COMPONENT(TileGameMobileInput) { field("cameraMobileMover", &TileGameMobileInput::cameraMobileMover); }

SCREEN(TileGameInput) {
    const ui::Box keys = screen.Keys(ui::Corner::BottomRight);
    keys.KeyHint("Click|West", "Place, remove");
    keys.KeyHint("R|RightShoulder", "Turn");
    keys.KeyHint("W A S D", "Move the view");
    keys.KeyHint("Wheel|Right stick", "Zoom");
    keys.KeyHint("Esc", "Let go, leave");
}

SCREEN(TileGameMobileInput) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomRight);
    // OnCreate() subscribes to these three buttons, so the screen has to be built before it runs.
    self.rotateButton = corner.Button("Rotate", "rotate_right");
    self.unselectButton = corner.Button("Drop", "close");
    self.actionButton = corner.Button("Place it");
    self.actionButton->isMain = true;
}

std::optional<Vec3> TileGameInputBase::GroundUnder(const ViewRay& ray) {
    constexpr float Level = 1e-5f;
    // Solves for the distance at which the height becomes 0: from 10 metres up with a slope of
    // -0.5 it is 20. A nearly level ray would divide by almost nothing, so it gets 0 and is turned
    // down below, as is a negative distance, where the ground lies behind the ray.
    const float metres = std::abs(ray.Direction.y) < Level ? 0 : -ray.Origin.y / ray.Direction.y;
    return metres > 0 ? std::optional(Flat(ray.Origin + ray.Direction * metres)) : std::nullopt;
}

std::optional<Vec3> TileGameInputBase::GetCenterOfSceneView() const {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    return camera ? GroundUnder(camera->RayThroughViewport({0.5f, 0.5f})) : std::nullopt;
}

std::optional<Vec3> TileGameInputBase::GroundAt(Vec2 pixel) const {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    return camera ? GroundUnder(camera->RayThroughScreen(pixel)) : std::nullopt;
}

bool TileGameInput::EscapeClicked() const { return Input::Current().WasPressed(Key::Escape); }
bool TileGameInput::ActionClicked() const {
    const Input& input = Input::Current();
    // Only the mouse is checked against the interface, because a click on a button there must not
    // also place a tile.
    return input.WasPressed(Key::E) || input.WasPressed(PadButton::RightTrigger) ||
           (input.WasPressed(MouseButton::Left) && !ui::IsPointerOverElement());
}
bool TileGameInput::RotateClicked() const {
    const Input& input = Input::Current();
    return input.WasPressed(Key::R) || input.WasPressed(Key::CapsLock) || input.WasPressed(PadButton::RightShoulder);
}

std::optional<Vec3> TileGameInput::GetMousePosition() const {
    // A pad has no pointer, so the mouse's last position must not count while one is in use.
    if (Input::Current().IsPadInHand()) return GetCenterOfSceneView();
    const std::optional<Vec2> mouse = Input::Current().MousePosition();
    return mouse && !ui::ElementAt(*mouse) ? GroundAt(*mouse) : std::nullopt;
}

bool TileGameMobileInput::EscapeClicked() const { return escapeClicked_ || Input::Current().WasPressed(Key::Escape); }

void TileGameMobileInput::OnCreate() {
    unselectButton->Clicked.Add(this, [this] { escapeClicked_ = true; });
    actionButton->Clicked.Add(this, [this] { actionClicked_ = true; });
    rotateButton->Clicked.Add(this, [this] { rotateClicked_ = true; });
}

// Also puts the action button's label back to "Place it", so a different label has to be set after
// this call.
void TileGameMobileInput::SwitchButtons(bool isActive) {
    rotateButton->Owner().SetActive(isActive);
    SwitchAction(isActive, "Place it");
    SwitchUnselect(isActive);
}

void TileGameMobileInput::SwitchAction(bool isActive, std::string_view label) {
    actionButton->Owner().SetActive(isActive);
    actionButton->label->text = label;
}

void TileGameMobileInput::SwitchUnselect(bool isActive) { unselectButton->Owner().SetActive(isActive); }

std::optional<Vec3> TileGameMobileInput::GetMousePosition() const {
    // Still set after the finger is lifted, so a tile stays where the player tapped while they
    // reach for the action button. There is none until the first tap.
    const std::optional<Vec2> finger = cameraMobileMover->PointerPos;
    return finger ? GroundAt(*finger) : std::nullopt;
}

}  // namespace city::tiles
