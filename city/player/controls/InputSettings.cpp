#include "city/player/InputServices.h"
#include "city/start/MainMenuSceneSelectionController.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(InputSettingsProvider) {
    field("forceMobileInput", &InputSettingsProvider::forceMobileInput)
        .Label("Controls on the screen")
        .Help("Joysticks and buttons for a touch screen, which the mouse works too. The keys go on working");
}

bool InputSettingsProvider::IsMobile() const {
    return IsMobilePlatform() || forceMobileInput || *MainMenuSceneSelectionController::HasTouchScreen;
}

// The switch may have been moved in the menu since a scene last asked.
IInputSettings& InputSettingsProvider::GetInputSettings() {
    inputSettings_ = InputSettings(IsMobilePlatform(), IsMobile());
    return inputSettings_;
}

}  // namespace city
