/*
 * Sets up a scene for trying the grid inventory: a stash of 8 by 16 cells that fills itself with a
 * case and weapons. SCREEN builds the page and hands over its controls, and OnCreate then connects
 * the buttons, gives the view its stash and starts Fill. For each item Fill has Make build a model
 * and order its picture, and Add looks for a place. The textures belong to the scene, while the
 * items only refer to them.
 */
#include "engine/input/Input.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Portrait.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/grid/StandardCore.h"
#include "game/grid/StandardStashView.h"

#include <list>

namespace game {

namespace {

struct ItemCellData {
    const char *Name, *Mesh;
    Int2 Size;
};
// Sizes are in cells, before any turning. Fill goes through the list in this order and starts
// again at its end.
constexpr ItemCellData Weapons[] = {
    {"Grenade launcher", "Grid/GrenadeLauncher", {4, 2}},
    {"Knife", "Grid/Knife", {2, 1}},
    {"Machine gun", "Grid/MachineGun", {4, 2}},
    {"Pistol", "Grid/Pistol", {2, 1}},
    {"Revolver", "Grid/Revolver", {2, 1}},
    {"Assault rifle", "Grid/AssaultRifle", {4, 2}},
    {"Carbine", "Grid/Carbine", {4, 2}},
    {"Battle rifle", "Grid/BattleRifle", {4, 2}},
    {"Rocket launcher", "Grid/RocketLauncher", {4, 2}},
    {"Anti-tank weapon", "Grid/Rpg", {4, 2}},
    {"Shotgun", "Grid/Shotgun", {4, 2}},
    {"Sniper rifle", "Grid/Sniper", {5, 2}},
    {"Heavy sniper rifle", "Grid/HeavySniper", {6, 2}},
    {"Military sniper rifle", "Grid/MilitarySniper", {5, 2}},
    {"Submachine gun", "Grid/SubmachineGun", {3, 3}},
};
constexpr ItemCellData Case{"Case", "Grid/Chest", {4, 3}};

}  // namespace

// A chest with a case and weapons, to try the grid inventory with: content/Scenes/GridInventory.scene.
class SampleScene final : public Component {
public:
    Ref<StandardStashView> standardStashView;
    Ref<ui::Button> rotateButton, menu;

    void OnCreate() override {
        menu->Clicked.Add(this, [] { Scenes::Load(Scenes::StartMenu); });
        const Ref<StandardCore> core = Owner().Get<StandardCore>();
        rotateButton->Clicked.Add(this, [core] { core->SwitchRotate(); });
        // The stash must be there before Fill runs, since Add takes it from the view.
        standardStashView->Apply(*core, std::make_shared<StandardStashViewData>(8, 16));
        StartRoutine(Fill());
    }
    void OnFrame() override {
        // Escape does what the menu button does, unless a control has already used that key press,
        // so one press does not do two things.
        if (Input::Current().WasPressed(Key::Escape) && !ui::Control::TookEscape()) menu->Clicked();
    }

private:
    // One in each frame, until one finds no place.
    Routine Fill() {
        // An upper bound. The case and the 15 weapons cover 12 + 111 = 123 of the 128 cells, so
        // the sixteenth weapon, again 4 by 2, finds no place unless something was taken out
        // meanwhile.
        constexpr size_t Count = 20;
        std::unique_ptr<QuiltboxCellData> chest = Make(Case);
        // Inside, the case has 8 by 6 cells, though it covers only 4 by 3 in the stash.
        chest->CaseData = std::make_shared<StandardStashViewData>(8, 6);
        bool fits = Add(std::move(chest));
        for (size_t i = 0; i < Count && fits; ++i) {
            fits = Add(Make(Weapons[i % std::size(Weapons)]));
            co_await NextFrame();
        }
    }

    bool Add(std::unique_ptr<QuiltboxCellData> item) {
        StandardStashViewData& stash = *standardStashView->StashData();
        const std::optional<Int2> place = stash.GetInsertableId(*item);
        // The item is handed over only once a place is known, as InsertInventoryItem throws where
        // it does not fit. Otherwise it is destroyed on return.
        if (place) stash.InsertInventoryItem(*place, std::move(item));
        return place.has_value();
    }

    std::unique_ptr<QuiltboxCellData> Make(const ItemCellData& kind) {
        constexpr int PixelsPerCell = 128;
        SceneObject& model = GetStage().CreateTemplate(kind.Name);
        model.Add<MeshRenderer>().mesh = kind.Mesh;
        // The picture has the proportions of the item's cells: one of 4 by 2 gets 512 by 256
        // pixels.
        Texture& picture = pictures_.emplace_back(kind.Size * PixelsPerCell, PixelFormat::Rgba);
        picture.filter = TextureFilter::Mipmaps;
        // The guns point along z, so the turn shows them from the side.
        Portrait{.Of = model, .Into = picture, .Turn = 270, .Down = 8}.Order();
        return std::make_unique<QuiltboxCellData>(
            QuiltboxCellData{.Name = kind.Name, .Width = kind.Size.x, .Height = kind.Size.y, .ImageAsset = picture});
    }

    // A list, because its elements stay where they are as it grows, while items go on referring to
    // their pictures.
    std::list<Texture> pictures_;
};
COMPONENT(SampleScene) {
    field.Order(10);  // the core is there
}

SCREEN(SampleScene) {
    const ui::Box page = screen.Page("Grid inventory", {.IsFull = true});
    page.Note("Drag things with the mouse, and turn what you hold by R. Click the case to open it.");
    const ui::Box columns = page.Columns().Tall();
    self.standardStashView = columns.Scrolling().Column().Object().Add<StandardStashView>();
    Ref(self.Owner().Get<StandardCore>())->caseParent = columns.Column().Wide();
    self.menu = page.BackButton("Menu");
    self.rotateButton = page.FooterButton("Turn it");
}

}  // namespace game
