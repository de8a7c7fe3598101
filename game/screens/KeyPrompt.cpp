#include "game/screens/KeyPrompt.h"

#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"

namespace game {

COMPONENT(KeyPrompt) {
    field.Order(10001);  // the camera has moved
    field("key", &KeyPrompt::key);
    field("text", &KeyPrompt::text);
    field("label", &KeyPrompt::label).Hidden();
    field("panel", &KeyPrompt::panel).Hidden();
    field("cap", &KeyPrompt::cap).Hidden();
}

SCREEN(KeyPrompt) {
    const ui::Box middle = screen.InWorld();
    ui::Rect& rect = middle.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.pivot.y = 0;  // it grows upwards, and covers nothing below
    rect.letsPointerThrough = rect.staysOnScreen = true;
    self.label = middle.Plate().KeyHint(self.key, self.text);
    self.panel = middle.Panel();
    self.cap = self.label->Owner().Parent()->FindChild("Key");
    middle.Object().SetActive(false);
}

// The list of keys would hide it, so it floats above that.
void KeyPrompt::OnLateFrame() {
    if (!panel->IsActiveAndEnabled()) return;
    StayInView(Ref(panel->Owner().GetInParents<ui::Canvas>())->Owner());
    ui::Rect& rect = *Ref(panel->Owner().Get<ui::Rect>());
    rect.position = {0, 0};
    const ui::Area own = ui::ScreenArea(panel->Owner());
    for (const ui::KeyList* list : GetStage().FindAll<ui::KeyList>()) {
        const ui::Area keys = ui::ScreenArea(*list->keys);
        if (own.Within(keys).IsEmpty()) continue;
        rect.MoveTo({own.Center().x, keys.High.y});
        rect.position.y += ui::Theme::Current().smallGap;
    }
}

// Whoever stands between a car and the camera has its door behind both.
void KeyPrompt::StayInView(SceneObject& canvas) const {
    constexpr float Nearest = 0.6f, Ahead = 3, Below = 0.7f;  // metres from the camera
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return;
    const SceneObject& eye = camera->Owner();
    const bool isSeen = Dot(Owner().Position() - eye.Position(), eye.Forward()) > Nearest;
    canvas.SetPosition(isSeen ? Owner().Position() : eye.Position() + eye.Forward() * Ahead - eye.Up() * Below);
}

}  // namespace game
