/*
 * Shows a short message in the middle of the screen through one toast per peer. Instance makes the
 * object that holds it when first asked, and ShowWarning and HideWarning pass their calls on to
 * the toast.
 */
#include "game/screens/WarningTextManager.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace game {

COMPONENT(WarningTextManager) {}

SCREEN(WarningTextManager) {
    const ui::Theme& theme = ui::Theme::Current();
    self.toast = screen.Toast("error_outline");
    SceneObject& plate = self.toast->Owner();
    plate.Get<ui::Rect>()->Anchor({0.5f, 0.5f});  // the eyes are on what was pressed
    plate.Get<ui::Image>()->color = theme.popup;  // which is as light as a toast usually is
    plate.FindBelow("Icon")->Get<ui::Image>()->color = theme.bad;
}

WarningTextManager& WarningTextManager::Instance() {
    if (!*instance_) {
        Stage& stage = Stage::Current();
        SceneObject& object = stage.Create("WarningTextManager");
        *instance_ = object.Add<WarningTextManager>();
        // Without this the object would go with the scene it was made in.
        stage.Keep(object);
    }
    return **instance_;
}

void WarningTextManager::ShowWarning(std::string message, float duration) {
    toast->Say(std::move(message), ui::Tone::Bad, duration);
}

void WarningTextManager::HideWarning() {
    // Nothing is made just to be hidden.
    if (*instance_) (*instance_)->toast->Hide();
}

}  // namespace game
