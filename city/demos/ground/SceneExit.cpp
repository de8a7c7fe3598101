#include "city/start/SceneService.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

// The way back to the start menu, for a scene that has no other panel.
struct SceneExit : Component {
    Ref<ui::Button> exitButton;

    void OnCreate() override {
        exitButton->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
    }
    void OnFrame() override {
        if (Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape()) SceneService::LeaveToMenu();
    }
};
COMPONENT(SceneExit) {}

SCREEN(SceneExit) { self.exitButton = screen.Corner(ui::Corner::TopRight).Button("Menu", "menu"); }

}  // namespace city
