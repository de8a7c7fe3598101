/*
 * Covers a change of scene with a page and a progress bar, and lets one such change run at a time.
 * The changer claims the change, waits until Open has hidden the old scene, reports the load with
 * ShowProgress and hands the new scene's bootstrap to FollowStartUp. The page is looked up anew on
 * each call, so a change can go on without one.
 */
#include "city/start/loading/LoadingScreen.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

#include <cmath>

namespace city {

namespace {

// It turns null when the changer is destroyed, so a changer that simply ends gives up its claim,
// too.
PerPeer<Ref<Component>> sceneChanger;

}  // namespace

COMPONENT(LoadingScreen) {}

SCREEN(LoadingScreen) {
    const ui::Box page = screen.Page("Loading");
    self.progressText = page.Header().Number("0%", ui::Tone::Note);
    self.sliderImage = page.Bar();
    self.notice = page.Note({});
    self.panel = page.Panel();
}

LoadingScreen* LoadingScreen::Instance() { return Stage::Current().FindFirst<LoadingScreen>(); }

// A scene loads within one frame, however long that takes. So the page must have faded in before.
Routine LoadingScreen::Open() {
    constexpr double Patience = 5;  // seconds
    Clock& clock = Stage::Current().Time;
    clock.Scale = 1;  // a pause ends with its scene: the next one's start-up waits for the game's time
    if (!Scenes::Load(Scenes::LoadingScreen, LoadMode::Beside)) co_return;
    const double end = clock.Now().UnscaledElapsed + Patience;
    // Unscaled time keeps the limit independent of the clock's scale. A page that still fades by
    // then is taken as it is.
    co_await Until([&] { return (Instance() && !Instance()->panel->IsFading()) || clock.Now().UnscaledElapsed >= end; });
    if (!Instance()) {
        Log::Error("The scene {} shows no LoadingScreen after {} s. Give it one", Scenes::NameAt(Scenes::LoadingScreen),
                   Patience);
    }
}

Routine LoadingScreen::FollowStartUp(Ref<SceneBootstrapBase> bootstrap) {
    // Start-up has the second half of the bar: at 0.4 it shows 0.5 + 0.5 * 0.4 = 0.7, so 70%. A
    // null bootstrap ends the loop at once.
    for (; bootstrap && bootstrap->Progress() < 1; co_await NextFrame())
        ShowProgress(Lerp(LoadingShare, 1.0f, bootstrap->Progress()));
}

void LoadingScreen::ShowProgress(float progress) {
    const LoadingScreen* screen = Instance();
    if (!screen) return;
    screen->sliderImage->fill = progress;
    screen->progressText->text = fmt::format("{}%", std::lround(progress * 100));
}

void EndSceneChange() { *sceneChanger = nullptr; }

bool IsSceneChanging() { return static_cast<bool>(*sceneChanger); }

bool ClaimSceneChange(Component& changer) {
    if (IsSceneChanging()) return false;
    *sceneChanger = changer;
    return true;
}

}  // namespace city
