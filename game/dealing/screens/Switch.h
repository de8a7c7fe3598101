#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Button;
class Panel;
}  // namespace engine::ui

namespace game {

class DrugInventoryController;
class ItemSetManager;
struct ItemSet;

// The buttons of a street player, which have keys, too: what he carries, his phone, the map, and his two weapons. It lies on
// his `playerUI`, beside the phone.
class Switch final : public Component {
public:
    Ref<ui::Button> inventory, device, map, primary, secondary;
    Ref<DrugInventoryController> inventoryOBJ;
    Ref<ui::Panel> keys;
    std::vector<Ref<SceneObject>> forFreeHands;  // shown unless he leans at a corner or is dead

    void ClickInventory();
    void ClickDevice();
    void ClickMap();
    void ClickPrimary() { ClickWeapon(0); }
    void ClickSecondary() { ClickWeapon(1); }

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    ItemSetManager* Items() const;
    void ClickWeapon(size_t set);  // holsters it when it is drawn
    void ShowMap(bool isLarge);

    const ItemSet* drawn_ = nullptr;  // in the last frame
    size_t lastSet_ = 0;              // who aims with empty hands draws that one
    bool isMapLarge_ = false, hasBegun_ = false;
};

}  // namespace game
