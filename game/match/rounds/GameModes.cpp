#include "game/match/GameModes.h"

#include "engine/scene/Describe.h"
#include "engine/scene/ShowOnly.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/MPMaster.h"

namespace game {

COMPONENT(GameModes) { field.Order(-100); }  // before the modes run any hook

namespace {
PerPeer<Ref<GameModes>> instance;
}

GameModes* GameModes::Instance() { return instance->Get(); }

bool GameModes::Has(std::string_view mode) const { return Owner().FindChild(mode) != nullptr; }

void GameModes::OnCreate() {
    if (*instance) {  // the menu has been loaded again
        Owner().SetActive(false);
        return Destroy(&Owner());
    }
    *instance = this;
    menuScene_ = Owner().GetScene()->Name();
    GetStage().Keep(Owner());
    if (Owner().ChildCount() > 0) ShowOnly(Owner(), Owner().Child(0));
    EventBus::Listen(*this, "OnSelectGameMode", [this](const std::string& mode) {
        if (const SceneObject* chosen = Owner().FindChild(mode)) ShowOnly(Owner(), chosen);
    });
    GetStage().OnSceneLoaded.Add(this, [this](const Scene& scene) {
        if (scene.Name() == menuScene_) EventBus::Raise("InitGameModes", MPMaster::Instance());
    });
}

}  // namespace game
