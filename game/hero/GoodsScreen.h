#pragma once

#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/Game.h"
#include "game/hero/DrugFactory.h"

namespace game {

// A row of the list of drugs.
class Drug final : public Component {
public:
    std::string icon = "eco";
    Ref<ui::Label> DrugNameUI, DrugCountUI;
    DrugInfo drugInfo;

    void init(const DrugInfo& info);
};

// What the local player has: cash, and a row for each kind of drug.
class GoodsScreen final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Label> UI_Money;
    Ref<SceneObject> UI_DrugInventoryContent;

    void ShowCash(int32_t cash);
    void ShowDrug(DrugType drug, int32_t count);  // a kind that the catalogue lacks has no row

    void OnFrame() override;

private:
    Drug* RowOf(DrugType drug) const;
    Drug* AddRow(DrugType drug);
};

}  // namespace game
