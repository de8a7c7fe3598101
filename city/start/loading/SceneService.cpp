/*
 * Changes the scene behind the loading page and has the entity world made anew in between. Both
 * ways to load start nothing while another change runs. Otherwise Begin holds the load back,
 * claims the change and starts Change, which releases the load once the page is up and the old
 * world has been dealt with. The service's object outlives the old scene and is destroyed at the
 * end, which also gives up the claim.
 */
#include "city/start/SceneService.h"

#include "city/start/loading/LoadingScreen.h"
#include "engine/base/Commands.h"
#include "engine/base/Guarded.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/RunPart.h"
#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

PerPeer<bool> hasNoMenu;

class NoMenuOption : public RunPart {
    void ReadOptions(Options& options, RunPlan&) override { *hasNoMenu = options.Flag("--no-menu"); }
};
RUN_PART(NoMenuOption, 5, "  --no-menu           who leaves the scene ends the game\n");

}  // namespace

COMPONENT(SceneService) {
    field.Inject<&SceneService::Construct>();
    field("entityWorldService", &SceneService::entityWorldService);
}

void SceneService::LeaveToMenu() {
    if (IsSceneChanging()) return;
    Stage& stage = Stage::Current();
    SceneService* service = stage.FindFirst<SceneService>();
    (service ? *service : stage.Create("Scene service").Add<SceneService>()).LoadScene(Scenes::StartMenu);
}

bool SceneService::IsLoading() { return IsSceneChanging(); }

void SceneService::Construct(IEntityWorldService* worlds) {
    if (worlds) entityWorldService = worlds;
}

void SceneService::LoadScene(int sceneId) {
    // This comes before the check for a running change, so here the game ends even during one.
    if (sceneId == Scenes::StartMenu && *hasNoMenu) return Application::Current().Quit();
    if (sceneId == -1) Log::Error("Request scene index {0} not found", sceneId);
    else if (!IsSceneChanging()) Begin(Scenes::Load(sceneId));
}

void SceneService::LoadScene(std::string_view sceneName) {
    if (!IsSceneChanging()) Begin(Scenes::Load(sceneName));
}

void SceneService::Begin(std::shared_ptr<SceneChange> load) {
    if (!load) return;
    // The new scene must not replace the old one before the page hides it. Change lets it go on.
    load->IsHeld = true;
    ClaimSceneChange(*this);
    // Otherwise this object would go with the old scene, and its routine would never reach the end
    // of the change.
    GetStage().Keep(Owner());
    StartRoutine(Change(std::move(load)));
}

Routine SceneService::Change(std::shared_ptr<SceneChange> load) {
    co_await LoadingScreen::Open();
    RunGuarded("A listener to OnSceneUnloaded", [&] { OnSceneUnloaded(); });
    try {
        co_await Worlds().DisposeWorldRoutine(/*autoRecreateWorld=*/true);
    } catch (const std::exception& failure) {
        // The change goes on all the same. Leaving here would keep the load held, with the loading
        // page up.
        Log::Error("SceneService. The entity world could not be made anew: {}", failure.what());
    }
    LoadingScreen::ShowProgress(LoadingScreen::LoadingShare);
    const Ref<LoadingScreen> screen = LoadingScreen::Instance();
    if (screen) GetStage().Keep(screen->Owner());  // the new scene replaces all others
    load->IsHeld = false;
    co_await Until([&] { return load->IsDone; });
    auto* bootstrap = GetStage().FindFirst<CityBootstrapBase>();
    // A bootstrap that does not start by itself may stay below full progress for as long as nobody
    // starts it, so it is not waited for.
    const bool isStarting = bootstrap && bootstrap->autoBootstrap && !bootstrap->manualBootstrap;
    co_await LoadingScreen::FollowStartUp(isStarting ? bootstrap : nullptr);
    if (screen) Destroy(&screen->Owner());
    // This comes last, since the claim on the scene change ends with this component.
    Destroy(&Owner());
}

IEntityWorldService& SceneService::Worlds() {
    // The injected service goes first, then an existing one. One that is added here shares this
    // object, and so its end.
    if (!entityWorldService) entityWorldService = EntityWorldService::InstanceIfExist();
    if (!entityWorldService) entityWorldService = Owner().Add<EntityWorldService>();
    return *entityWorldService;
}

}  // namespace city
