#include "game/dealing/screens/DrugInventoryController.h"

#include "engine/scene/Describe.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "game/dealing/corner/PlayerController.h"

namespace game {

// A player's screens lie in his template, so their parts are copied with him.
COMPONENT(DrugInventoryController) {
    using T = DrugInventoryController;
    field("panel", &T::panel).Hidden();
    field("InventoryContent", &T::InventoryContent).Hidden();
    field("HealthStatNum", &T::HealthStatNum).Hidden();
    field("ArmorStatNum", &T::ArmorStatNum).Hidden();
}

SCREEN(DrugInventoryController) {
    const ui::Box plate = screen.Here().Plate();
    self.panel = plate.Object().Add<ui::Panel>();
    plate.Heading("What you carry");
    self.InventoryContent = plate.Column();
    self.HealthStatNum = plate.Figure("Health level", "favorite");
    self.ArmorStatNum = plate.Figure("Armour level", "shield");
    self.panel->Owner().SetActive(false);
}

void DrugInventoryController::OnFrame() {
    if (panel->IsShown()) UpdateDrugValues();
}

void DrugInventoryController::UpdateDrugValues() {
    const PlayerController* player = Owner().GetInParents<PlayerController>();
    if (!player) return;
    for (const auto& [name, stock] : player->drugs) {
        Ref<ui::Label>& count = counts_[name];
        if (!count) count = ui::Box(*InventoryContent).Figure(name, stock.Icon);
        count->text = std::to_string(stock.Count);
    }
    const auto showLevel = [](ui::Label& label, const char* key) {
        const int level = Preferences::GetInt(key);
        label.text = std::to_string(level);
        label.Owner().Parent()->SetActive(level > 0);  // who has none can't get any yet
    };
    showLevel(*HealthStatNum, "health");
    showLevel(*ArmorStatNum, "armor");
}

}  // namespace game
