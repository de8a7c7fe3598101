// Between the menu and the scenes that it leads to.
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

constexpr std::string_view MainMenu = "MainMenuScene";

// A stage's way back. As long as a stage has nothing else, it says so.
struct SceneHandleManager : Component {
    std::string title, description;
    Ref<ui::Button> back;

    void OnCreate() override {
        back->Clicked.Add(this, [] { LoadMainMenuScene(); });
    }
    void OnFrame() override {
        if (Input::Current().WasPressed(Key::Escape) || Input::Current().WasPressed(PadButton::East)) LoadMainMenuScene();
    }
    static void LoadMainMenuScene() { Scenes::Load(MainMenu); }
};
COMPONENT(SceneHandleManager) {
    field("title", &SceneHandleManager::title);
    field("description", &SceneHandleManager::description);
}

SCREEN(SceneHandleManager) {
    const ui::Box page = screen.Page(self.title);
    page.Paragraph(self.description);
    self.back = page.MainButton("Back to the menu");
}

// Loads the menu while its own scene still shows, and changes over once that is ready.
struct LoadSceneAsync : Component {
    void OnStart() override { StartRoutine(Load()); }

private:
    Routine Load() {
        co_await Seconds(0.1f);
        asyncOp_ = Scenes::Load(MainMenu);
        if (!asyncOp_) co_return;
        asyncOp_->IsHeld = true;
        co_await Until([this] { return asyncOp_->Progress == SceneChange::Ready; });
        asyncOp_->IsHeld = false;
    }

    std::shared_ptr<SceneChange> asyncOp_;
};
COMPONENT(LoadSceneAsync) {}

}  // namespace game
