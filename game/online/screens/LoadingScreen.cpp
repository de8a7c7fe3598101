/*
 * Covers the entry into a world with a picture, a tip and changing texts, for a fixed time that
 * does not depend on how far the world has come. Open copies the template into the current stage,
 * OnStart fills it and starts Play, and Play destroys the object at its end. It goes earlier if
 * the client stops. The back button and Escape only raise WorldScreen::OnLeave, and the closing is
 * left to whoever listens.
 */
#include "game/online/LoadingScreen.h"

#include "engine/base/Date.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/world/CustomNetManager.h"
#include "game/world/WorldScreen.h"

namespace game {

RECORD(LoadingScreenItem) {
    field("Name", &LoadingScreenItem::Name);
    field("loadingScreenSprite", &LoadingScreenItem::loadingScreenSprite).Help("A template, of which a picture is taken");
    field("tip", &LoadingScreenItem::tip);
}

COMPONENT(LoadingScreen) {
    field("loadingScreenItems", &LoadingScreen::loadingScreenItems).Help("One of them is drawn");
    field("loadingTexts", &LoadingScreen::loadingTexts).Help("The first four, two seconds each");
    field("loadingScreenPicture", &LoadingScreen::loadingScreenPicture).Hidden();
    field("loadingText", &LoadingScreen::loadingText).Hidden();
    field("tipText", &LoadingScreen::tipText).Hidden();
    field("back", &LoadingScreen::back).Hidden();
}

SCREEN(LoadingScreen) {
    const ui::Box page = screen.Page("Open world");
    self.loadingScreenPicture = page.Picture();
    self.tipText = page.Paragraph({});
    self.loadingText = page.Waiting("Entering the world");
    self.back = page.BackButton();
}

void LoadingScreen::Open() {
    if (const SceneObject* original = Assets::LoadTemplate("World/LoadingScreen")) Stage::Current().Copy(*original);
}

void LoadingScreen::OnStart() {
    attention_ = Attention::Take();
    CustomNetManager::OnClientStopped->Add(this, [this] { Destroy(&Owner()); });
    back->Clicked.Add(this, [] { WorldScreen::OnLeave->Raise(); });
    // Without items there is nothing to index, and the picture and tip stay as they are.
    if (!loadingScreenItems.empty()) {
        const int drawn = SharedRandom().NextInt(0, static_cast<int>(loadingScreenItems.size()));
        loadingScreenPicture->model = loadingScreenItems[drawn].loadingScreenSprite;
        ui::KeyWords::Set(*tipText, loadingScreenItems[drawn].tip);
    }
    StartRoutine(Play());
}

void LoadingScreen::OnFrame() {
    if (attention_.WasPressed(Key::Escape)) WorldScreen::OnLeave->Raise();
}

Routine LoadingScreen::Play() {
    constexpr size_t Texts = 4;
    for (size_t i = 0; i < Texts; ++i) {
        // The wait comes before the text, so the first text replaces the initial one after two
        // seconds. With fewer than four texts the last one stays, and the whole still takes 4 * 2
        // + 0.16 = 8.16 seconds.
        co_await Seconds(2);
        if (i < loadingTexts.size()) loadingText->text = loadingTexts[i];
    }
    co_await Seconds(0.16f);
    Destroy(&Owner());
}

}  // namespace game
