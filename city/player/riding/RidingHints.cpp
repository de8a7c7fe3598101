// Says what the player can do who rides in traffic.
#include "city/player/InputServices.h"
#include "city/player/PlayerTrafficControl.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace city {

class RidingHints : public Component {
public:
    Ref<ui::Panel> keys;
    Ref<ui::Label> choice;

    void Construct(IInputSettings* inputSettings) { isTouched_ = inputSettings && inputSettings->InputMobilePlatform(); }
    void OnStart() override { keys->Owner().SetActive(!isTouched_); }
    void OnFrame() override {
        const auto* riding = GetStage().FindFirst<PlayerSpawnTrafficControlService>();
        const bool offersWays = riding && riding->OffersWays(), offersLanes = riding && riding->OffersLanes();
        choice->Owner().Parent()->SetActive(offersWays || offersLanes);
        choice->text = !offersLanes ? "Choose a way" : offersWays ? "Choose a way or a lane" : "Choose a lane";
    }

private:
    bool isTouched_ = false;
};
COMPONENT(RidingHints) {
    field.Inject<&RidingHints::Construct>();
    field("keys", &RidingHints::keys).Hidden();
    field("choice", &RidingHints::choice).Hidden();
}

SCREEN(RidingHints) {
    const ui::Box keys = screen.Keys();
    self.choice = keys.KeyHint("Click", {});
    keys.KeyHint("Right mouse|Right stick", "Look around");
    keys.KeyHint("Esc", "Menu");
    self.keys = keys.Panel();
}

}  // namespace city
