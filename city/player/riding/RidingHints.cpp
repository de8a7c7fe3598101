// Says what the player can do who rides in traffic.
#include "city/player/InputServices.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

class RidingHints : public Component {
public:
    Ref<ui::Panel> keys;

    void Construct(IInputSettings* inputSettings) { isTouched_ = inputSettings && inputSettings->InputMobilePlatform(); }
    void OnStart() override { keys->Owner().SetActive(!isTouched_); }

private:
    bool isTouched_ = false;
};
COMPONENT(RidingHints) {
    field.Inject<&RidingHints::Construct>();
    field("keys", &RidingHints::keys).Hidden();
}

SCREEN(RidingHints) {
    const ui::Box keys = screen.Keys();
    keys.KeyHint("Click", "Choose a way or a lane");
    keys.KeyHint("Right mouse|Right stick", "Look around");
    keys.KeyHint("Esc", "Menu");
    self.keys = keys.Panel();
}

}  // namespace city
