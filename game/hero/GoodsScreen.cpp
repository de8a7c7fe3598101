/*
 * Shows the local player's cash and drugs in a corner of the screen. ShowDrug looks for the row of
 * a kind among the children of the list, and adds one from the catalogue's template when there is
 * none yet. The rows themselves are the only record of which kinds are listed, so nothing else has
 * to be kept in step.
 */
#include "game/hero/GoodsScreen.h"

#include "engine/scene/Assets.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Attention.h"
#include "game/screens/Money.h"

namespace game {

// A row

COMPONENT(Drug) {
    field("icon", &Drug::icon);
    field("DrugNameUI", &Drug::DrugNameUI).Hidden();
    field("DrugCountUI", &Drug::DrugCountUI).Hidden();
}

SCREEN(Drug) {
    const ui::Box row = screen.Here().Row();
    row.Icon(self.icon, ui::Tone::Accent);
    self.DrugNameUI = row.Text({});
    row.Spacer();
    self.DrugCountUI = row.Number({});
}

// Leaves the count alone; ShowDrug writes it right after the row is found or made.
void Drug::init(const DrugInfo& info) {
    drugInfo = info;
    DrugNameUI->text = info.drugName;
}

// The screen

COMPONENT(GoodsScreen) {
    field("panel", &GoodsScreen::panel).Hidden();
    field("UI_Money", &GoodsScreen::UI_Money).Hidden();
    field("UI_DrugInventoryContent", &GoodsScreen::UI_DrugInventoryContent).Hidden();
}

SCREEN(GoodsScreen) {
    const ui::Box corner = screen.Corner(ui::Corner::Top), column = corner.Plate().Column();
    self.panel = corner.Panel();
    self.UI_Money = column.Counter("account_balance_wallet", MoneyText(0));
    self.UI_DrugInventoryContent = column.Column();
}

void GoodsScreen::OnFrame() { panel->SetShown(Attention::IsScreenFree()); }

void GoodsScreen::ShowCash(int32_t cash) { UI_Money->text = MoneyText(cash); }

void GoodsScreen::ShowDrug(DrugType drug, int32_t count) {
    Drug* const listed = RowOf(drug);
    // Without a row there is nothing to write to, and the call does nothing. A row whose count
    // drops to 0 stays in the list.
    if (Drug* row = listed ? listed : AddRow(drug)) row->DrugCountUI->text = std::to_string(count);
}

Drug* GoodsScreen::RowOf(DrugType drug) const {
    for (Drug* row : UI_DrugInventoryContent->GetAllInChildren<Drug>()) {
        if (row->drugInfo.drugType == drug) return row;
    }
    return nullptr;
}

Drug* GoodsScreen::AddRow(DrugType drug) {
    const std::optional<DrugInfo> info = DrugFactory::Instance().create_drugInfo(drug);
    const SceneObject* original = info ? Assets::LoadTemplate(info->prefab_path) : nullptr;
    // The copy goes below the list, where RowOf finds it the next time.
    Drug* row = original ? GetStage().Copy(*original, UI_DrugInventoryContent.Get()).Get<Drug>() : nullptr;
    // RowOf compares drugInfo, which starts out as weed, so a row must get its info before the
    // next search.
    if (row) row->init(*info);
    return row;
}

}  // namespace game
