/*
 * Keeps what a rig carries and passes it on: the chosen weapon to Aim in each frame, cash and drug
 * counts to the GoodsScreen when they change. Initialize makes that screen; until then the counts
 * are kept all the same, but shown nowhere.
 */
#include "game/hero/PlayerInventory.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/combat/UIHUD.h"
#include "game/hero/GoodsScreen.h"
#include "game/rig/Aim.h"
#include "game/rig/WeaponManager.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(PlayerInventory) {
    using T = PlayerInventory;
    field("weapons", &T::weapons).Help("Models below the weapons of its Aim. It holds the first");
    field("bulletCount", &T::bulletCount).Range(0, INT32_MAX).Help("It fires with at least one, and uses none up");
    field("screenPrefab", &T::screenPrefab).Help("A template with a GoodsScreen");
}

void PlayerInventory::Initialize() {
    if (screenPrefab) screen_ = GetStage().Copy(*screenPrefab, &Owner()).Get<GoodsScreen>();
    if (UIHUD* hud = UIHUD::Instance->Get()) hud->ShowRounds(bulletCount);
}

void PlayerInventory::ActivateWeapon(int32_t index) {
    // A signed size lets a negative index compare as it should.
    weapon_ = index >= 0 && index < std::ssize(weapons) ? weapons[index] : nullptr;
}

void PlayerInventory::OnFrame() {
    const Situation* now = Owner().Get<Situation>();
    const NetPlayer* player = Owner().Get<NetPlayer>();
    // A missing Situation or NetPlayer does not tie the hands. weapon_ is kept while they are
    // busy, so the same weapon comes back afterwards.
    const bool hasHandsFree =
        !(now && (now->inCar || now->usesParachute || now->isPlayingAnimation)) && !(player && player->IsDead());
    if (Aim* aim = Owner().Get<Aim>()) aim->Hold(hasHandsFree ? weapon_.Get() : nullptr);
}

void PlayerInventory::UpdateCash(int32_t count, bool Add) {
    // Summed in 64 bits, since 2147483000 + 1000 would overflow 32. The clamp then gives
    // 2147483647.
    const int64_t sum = int64_t{cash_} + (Add ? int64_t{count} : -int64_t{count});
    cash_ = static_cast<int32_t>(std::clamp<int64_t>(sum, 0, INT32_MAX));
    if (screen_) screen_->ShowCash(cash_);
}

void PlayerInventory::UpdateDrug(DrugType drug, int32_t count, bool Add) {
    // A kind not seen before starts at 0 here, and its entry stays even when the count returns to
    // 0.
    int32_t& held = drugCountDict_[drug];
    held += Add ? count : -count;
    if (screen_) screen_->ShowDrug(drug, held);
}

int32_t PlayerInventory::GetDrugCount(DrugType drug) const {
    const auto found = drugCountDict_.find(drug);
    return found == drugCountDict_.end() ? 0 : found->second;
}

bool PlayerInventory::CheckDrugsStock() const {
    // Entries alone prove nothing, as they may stand at 0 or below.
    return std::ranges::any_of(drugCountDict_, [](const auto& held) { return held.second > 0; });
}

}  // namespace game
