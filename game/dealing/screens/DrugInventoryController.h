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

// The panel with what a player of the street has to sell: a row for each drug, which always shows the present count.
class DrugInventoryController final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<SceneObject> drugTempOBJ, InventoryContent;  // a row, and where its copies go

    void AddDrugToInventory(const std::string& drugName);  // one that the player has in stock
    void UpdateDrugValues();

    void OnEnable() override;

private:
    std::map<std::string, Ref<ui::Label>> counts_;
};

}  // namespace game
