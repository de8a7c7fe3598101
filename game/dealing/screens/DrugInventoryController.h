#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <map>
#include <string>

namespace engine::ui {
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class PlayerController;

// The panel with what a player of the street has to sell: a row for each drug, which always shows the present count. Below them
// stand the levels of his health and armour (`Stats`), if he has any.
class DrugInventoryController final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<SceneObject> InventoryContent;
    Ref<ui::Label> HealthStatNum, ArmorStatNum;

    void UpdateDrugValues();

    void OnFrame() override;

private:
    std::map<std::string, Ref<ui::Label>> counts_;
};

}  // namespace game
