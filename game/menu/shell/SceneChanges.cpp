// Between the menu and the scenes that it leads to.
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "game/Game.h"

namespace game {

constexpr std::string_view MainMenu = "MainMenuScene";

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
