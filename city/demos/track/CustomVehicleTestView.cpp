// What is on the screen of the test track.
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Trackers.h"
#include "city/demos/track/VehicleCustomSpawner.h"
#include "city/player/PlayerInputSystems.h"
#include "city/start/SceneService.h"
#include "city/vehicles/Components.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"

namespace city {

// Explains the controls on the first visit. The car waits until that is read.
struct HintViewAdapter : Component {
    static constexpr std::string_view CustomVehicleHintKey = "CustomVehicleHint";

    Ref<TestSceneInputBootstrap> input;
    Ref<ui::Panel> hintCanvas;
    Ref<SceneObject> textPanel, mobileMessages;
    Ref<ui::Button> closeButton;

    void OnStart() override {
        const std::string key(CustomVehicleHintKey);
        closeButton->Clicked.Add(this, [this] { hintCanvas->Hide(); });
        if (Preferences::GetInt(key) == 1) return;
        Preferences::SetInt(key, 1);
        Show();
    }
    void OnFrame() override {
        if (Input::Current().WasPressed(Key::Escape)) hintCanvas->Hide();
        World::Default().SwitchSystem<PlayerVehicleInputSystem>(!IsShown());
    }
    bool IsShown() const { return hintCanvas->IsShown(); }
    void Show() {
        const bool isMobile = input && input->IsMobile();
        textPanel->SetActive(!isMobile);
        mobileMessages->SetActive(isMobile);
        hintCanvas->Show();
    }
    void ClearKey() {
        Preferences::Remove(CustomVehicleHintKey);
        Log::Information("The test track will begin with its hint.");
    }
};
COMPONENT(HintViewAdapter) { field("input", &HintViewAdapter::input); }
EDIT_ACTION(HintViewAdapter, "Show the hint again", &HintViewAdapter::ClearKey);

SCREEN(HintViewAdapter) {
    const ui::Box dialog = screen.Dialog("The test track");
    dialog.Paragraph("Each car has weight, and stands on its springs. Try it on bumps, slopes and ramps.");
    const ui::Box keys = dialog.Column(), touch = dialog.Column();
    keys.KeyHint("W A S D|RightTrigger LeftTrigger", "Drive");
    keys.KeyHint("Space", "Brake");
    keys.KeyHint("Mouse|Right stick", "Hold and drag to look around");
    touch.Paragraph("The left stick says where to drive, the right one turns the view.");
    self.textPanel = keys;
    self.mobileMessages = touch;
    self.closeButton = dialog.MainButton("Start");
    self.hintCanvas = dialog.Panel();
}

// The speed, the two changes and the way out, by button and by key.
struct CustomVehicleTestView : Component {
    Ref<VehicleCustomSpawner> vehicleCustomSpawner;
    Ref<TestSceneInputBootstrap> input;
    Ref<ui::Panel> keys;
    Ref<ui::Label> speedText;
    Ref<ui::Button> switchVehicleButton, switchPointButton, exitButton;

    void OnCreate() override {
        switchVehicleButton->Clicked.Add(this, [this] { vehicleCustomSpawner->SpawnNextVehicle(); });
        switchPointButton->Clicked.Add(this, [this] { vehicleCustomSpawner->SpawnNext(1); });
        exitButton->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
        vehicleCustomSpawner->OnSpawned.Add(
            this, [this](bool sceneVehicle) { switchVehicleButton->Owner().SetActive(!sceneVehicle); });
        keys->Owner().SetActive(!input->IsMobile());
    }

    void OnFrame() override {
        const HintViewAdapter* hint = Owner().Get<HintViewAdapter>();
        if (!hint || !hint->IsShown()) ReadKeys();
        ShowSpeed();
    }

    void ReadKeys() {
        const Input& input = Input::Current();
        if (input.WasPressed(Key::Tab)) vehicleCustomSpawner->SpawnNext(1);
        if (input.WasPressed(Key::N)) vehicleCustomSpawner->SpawnNextVehicle();
        if (input.WasPressed(Key::Backspace)) vehicleCustomSpawner->SpawnNext(0);
    }

    void ShowSpeed() {
        const EntityManager& entities = DefaultWorldUtils::EntityManager();
        if (const auto* speed = entities.TryGet<SpeedComponent>(vehicleCustomSpawner->SpawnedEntity()))
            speedText->text = fmt::format("{} km/h", static_cast<int>(std::floor(speed->SpeedKmh())));
    }
};
COMPONENT(CustomVehicleTestView) {
    field("vehicleCustomSpawner", &CustomVehicleTestView::vehicleCustomSpawner);
    field("input", &CustomVehicleTestView::input);
}

SCREEN(CustomVehicleTestView) {
    self.speedText = screen.Corner(ui::Corner::TopLeft).Plate().Figure("Speed", "speed");
    const ui::Box buttons = screen.Corner(ui::Corner::TopRight).Plate();
    self.switchVehicleButton = buttons.Button("Next car", "directions_car");
    self.switchPointButton = buttons.Button("Next place", "flag");
    self.exitButton = buttons.Button("Menu", "menu");
    const ui::Box keys = screen.Keys();
    keys.KeyHint("W A S D|RightTrigger LeftTrigger", "Drive");
    keys.KeyHint("N", "Next car");
    keys.KeyHint("Tab", "Next place");
    keys.KeyHint("Backspace", "Back to the start");
    keys.KeyHint("Esc", "Menu");
    self.keys = keys.Panel();
}

}  // namespace city
