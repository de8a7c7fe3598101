#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

// Escape leads back to the start menu, and so does a button for a scene without a panel.
struct SceneExit : Component {
    bool hasButton = true;
    bool namesKey = true;
    Ref<ui::Button> exitButton;

    void OnCreate() override {
        if (exitButton) exitButton->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    }
    void OnFrame() override {
        if (Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape() && !IsDialogOpen())
            SceneService::LeaveToMenu();
    }

private:
    // Also one that this Escape has closed: it is still fading.
    bool IsDialogOpen() const {
        return std::ranges::any_of(GetStage().FindAll<ui::Panel>(), [](const ui::Panel* panel) { return panel->isModal; });
    }
};
COMPONENT(SceneExit) {
    field("hasButton", &SceneExit::hasButton);
    field("namesKey", &SceneExit::namesKey).Help("Unless the scene has a list of keys");
}

SCREEN(SceneExit) {
    if (self.hasButton) self.exitButton = screen.Corner(ui::Corner::TopRight).Button("Menu", "menu");
    if (self.namesKey) screen.Keys().KeyHint("Esc", "Menu");
}

}  // namespace city
