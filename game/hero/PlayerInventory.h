#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"
#include "game/hero/DrugFactory.h"

namespace game {

class GoodsScreen;
class WeaponManager;

// What the rig carries: weapons, of which it holds one, and cash and drugs, which only its own player sees.
class PlayerInventory final : public Component {
public:
    std::vector<Ref<WeaponManager>> weapons;  // models below the weapons of its Aim
    int32_t bulletCount = 0;                  // it fires with at least one, and uses none up
    Ref<SceneObject> screenPrefab;            // a template with a GoodsScreen

    void Initialize();                   // for the local player: what he sees of it
    void ActivateWeapon(int32_t index);  // any other number empties the hands

    int32_t Cash() const { return cash_; }
    void UpdateCash(int32_t count, bool Add);  // it never falls below 0

    // Counts may fall below 0.
    void UpdateDrug(DrugType drug, int32_t count, bool Add);
    int32_t GetDrugCount(DrugType drug) const;
    bool CheckDrugsStock() const;  // there is something left of any kind

    void OnFrame() override;

private:
    Ref<WeaponManager> weapon_;  // in hand, unless he has no hand free
    std::map<DrugType, int32_t> drugCountDict_;
    int32_t cash_ = 0;
    Ref<GoodsScreen> screen_;
};

}  // namespace game
