// Tells who has fallen into the water where he gets out of it.
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterMonitor.h"

namespace game {

struct WaterNotice final : CharacterMonitor {
    float deepest = -1.2f;     // m, at which the character still stands on dry ground
    Ref<SceneObject> waysOut;  // with marks for the map, inactive on land
    Ref<ui::Panel> panel;

    void OnFrame() override {
        const CharacterLocomotion* character = Character() ? Character()->Get<CharacterLocomotion>() : nullptr;
        const bool isInWater = character && character->IsAlive() && Character()->Position().y < deepest;
        waysOut->SetActive(isInWater);
        panel->SetShown(isInWater && CanShowUI());
    }
};
COMPONENT(WaterNotice) {
    field.Base<CharacterMonitor>();
    field("deepest", &WaterNotice::deepest).Unit("m").Help("At which a character still stands on dry ground");
    field("waysOut", &WaterNotice::waysOut).Help("With marks for the map, which only swimmers need");
}

SCREEN(WaterNotice) {
    const ui::Box place = screen.Corner(ui::Corner::Top);
    place.Get<ui::Rect>().Anchor({0.5f, 0.7f});  // where deaths are told
    place.Plate().Text("Steps lead out. They are on the map.");
    self.panel = place.Panel();
    self.panel->Owner().SetActive(false);
}

}  // namespace game
