#include "city/player/InputServices.h"
#include "engine/scene/Describe.h"

namespace city {

ASSET(InputSettingsProvider) {
    field("forceMobileInput", &InputSettingsProvider::forceMobileInput)
        .Label("Controls on the screen")
        .Help("Joysticks and buttons for a touch screen, which the mouse works too");
}

const IInputSettings& InputSettingsProvider::GetInputSettings() {
    if (!inputSettings_) inputSettings_ = std::make_unique<InputSettings>(IsMobilePlatform(), IsMobile());
    return *inputSettings_;
}

}  // namespace city
