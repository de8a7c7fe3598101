#include "game/hero/PlayerInventory.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/hero/GoodsScreen.h"
#include "game/rig/Aim.h"
#include "game/rig/WeaponManager.h"

namespace game {

COMPONENT(PlayerInventory) {
    using T = PlayerInventory;
    field("weapons", &T::weapons).Help("Models below the weapons of its Aim. It holds the first");
    field("bulletCount", &T::bulletCount).Range(0, INT32_MAX).Help("It fires with at least one, and uses none up");
    field("screenPrefab", &T::screenPrefab).Help("A template with a GoodsScreen");
}

void PlayerInventory::Initialize() {
    if (screenPrefab) screen_ = GetStage().Copy(*screenPrefab, &Owner()).Get<GoodsScreen>();
}

void PlayerInventory::ActivateWeapon(int32_t index) {
    const bool isOne = index >= 0 && index < std::ssize(weapons);
    if (Aim* aim = Owner().Get<Aim>()) aim->Hold(isOne ? weapons[index].Get() : nullptr);
}

void PlayerInventory::UpdateCash(int32_t count, bool Add) {
    const int64_t sum = int64_t{cash_} + (Add ? int64_t{count} : -int64_t{count});
    cash_ = static_cast<int32_t>(std::clamp<int64_t>(sum, 0, INT32_MAX));
    if (screen_) screen_->ShowCash(cash_);
}

void PlayerInventory::UpdateDrug(DrugType drug, int32_t count, bool Add) {
    int32_t& held = drugCountDict_[drug];
    held += Add ? count : -count;
    if (screen_) screen_->ShowDrug(drug, held);
}

int32_t PlayerInventory::GetDrugCount(DrugType drug) const {
    const auto found = drugCountDict_.find(drug);
    return found == drugCountDict_.end() ? 0 : found->second;
}

bool PlayerInventory::CheckDrugsStock() const {
    return std::ranges::any_of(drugCountDict_, [](const auto& held) { return held.second > 0; });
}

}  // namespace game
