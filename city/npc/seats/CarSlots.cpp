#include "city/npc/CarSlots.h"

#include "city/npc/seats/ExitPlace.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(CarSlot) {
    field("leftFootIK", &CarSlot::leftFootIK).Help("Where the left foot stands");
    field("rightFootIK", &CarSlot::rightFootIK).Help("Where the right foot stands");
    field("minRestrictedAngle", &CarSlot::minRestrictedAngle).Range(0, 360).Unit("°").Help("0: the person never rises");
    field("maxRestrictedAngle", &CarSlot::maxRestrictedAngle).Range(0, 360).Unit("°");
    field("side", &CarSlot::side).Range(-1, 1).Help("-1: the door is on the left");
    field("ShootingSlot", &CarSlot::ShootingSlot).Help("Who sits here can shoot");
}
COMPONENT(CarSlots) {
    field("driverSlot", &CarSlots::driverSlot);
    field("carSlots", &CarSlots::carSlots).Help("All seats, the driver's among them");
}

// --- one seat ---

void CarSlot::Park(SceneObject& enteredNpc) {
    if (auto* weapons = enteredNpc.Get<NpcWeaponHolder>()) weapons->ReleaseWeaponOnDisable = false;
    enteredSourceNpc_ = enteredNpc;
    enteredSourceNpcParent_ = enteredNpc.Parent();
    enteredNpc.SetParent(&Owner());
    enteredNpc.SetLocalPosition(Zero);  // a camera may go on following it
    enteredNpc.SetActive(false);
}

SceneObject* CarSlot::Unpark(const Vec3& position, const Quat& rotation) {
    SceneObject* npc = enteredSourceNpc_.Get();
    if (!npc) return nullptr;
    enteredSourceNpc_ = nullptr;
    npc->SetParent(enteredSourceNpcParent_.Get());
    npc->SetPositionAndRotation(position, rotation);
    // An object that is switched on is as if new.
    auto* health = npc->Get<IHealth>();
    const int left = health ? health->CurrentHealth() : 0;
    npc->SetActive(true);
    if (health) health->Initialize(left);
    if (auto* weapons = npc->Get<NpcWeaponHolder>()) weapons->ReleaseWeaponOnDisable = true;
    return npc;
}

void CarSlot::Clear() {
    npcInCar_ = nullptr;
    enteredSourceNpc_ = enteredSourceNpcParent_ = nullptr;
}

Vec3 CarSlot::GetSpawnPosition() const {
    return Owner().Position() + Owner().Right() * (XSpawnOffset * static_cast<float>(side));
}

Quat CarSlot::GetSpawnRotation() const { return LookRotation(Owner().Right() * static_cast<float>(side)); }

// --- all of a car ---

void CarSlots::OnCreate() {
    std::erase(carSlots, nullptr);  // a line of content that names no seat
    for (int i = 0; i < SlotCount(); ++i) {
        carSlots[i]->CarParent = Owner();
        carSlots[i]->Index = i;
    }
}

CarSlot* CarSlots::GetSlot(int index) const { return index >= 0 && index < SlotCount() ? carSlots[index].Get() : nullptr; }

CarSlot* CarSlots::GetEmptySlot() const {
    const auto isFree = [this](const Ref<CarSlot>& seat) { return seat && seat != driverSlot && !seat->NpcInCar(); };
    const auto found = std::ranges::find_if(carSlots, isFree);
    return found != carSlots.end() ? found->Get() : nullptr;
}

CarSlot* CarSlots::EnterCar(std::string_view npcId, SceneObject* enteredNpc, bool driver,
                            const std::function<void(CarSlot&)>& onNpcEntered) {
    CarSlot* seat = driver ? (HasDriver() ? nullptr : driverSlot.Get()) : HasSlots() ? GetEmptySlot() : nullptr;
    if (!seat || !npcInteractCarService_ || !npcInteractCarService_->Enter(*seat, npcId, enteredNpc, driver)) return nullptr;
    ++TakenSeatsCount;
    if (onNpcEntered) onNpcEntered(*seat);
    return seat;
}

SceneObject* CarSlots::Exit(CarSlot& seat) {
    INpcInCar& npc = *seat.NpcInCar();
    const auto* character = npc.Transform().Get<INpcIDProvider>();
    const auto [place, rotation] = FindExit(seat);
    SceneObject* leaving = npcInteractCarService_->Exit(seat, character ? character->ID() : "", place, rotation,
                                                        /*isDriver=*/driverSlot == &seat);
    npc.Dispose();
    seat.Clear();
    --TakenSeatsCount;
    return leaving;
}

void CarSlots::ExitCarAll(bool includeDriver, const std::function<void(SceneObject&, bool)>& onExit) {
    if (!npcInteractCarService_) Log::Information("CarSlots {} NpcInteractCarService not found", Name());
    for (const Ref<CarSlot>& seat : std::vector(carSlots)) {
        const bool isDriver = seat == driverSlot;
        if (!seat || !seat->NpcInCar() || (isDriver && !includeDriver) || !npcInteractCarService_) continue;
        SceneObject* leaving = Exit(*seat);
        if (leaving && onExit) onExit(*leaving, isDriver);
    }
}

SceneObject* CarSlots::ExitDriver() {
    if (!HasDriver()) return nullptr;
    SceneObject* source = driverSlot->EnteredSourceNpc();
    driverSlot->NpcInCar()->Dispose();
    driverSlot->Clear();
    --TakenSeatsCount;
    return source;
}

// The car goes, and takes nobody along who still has somewhere to be.
void CarSlots::OnDisable() {
    for (const Ref<CarSlot>& seat : carSlots) {
        if (!seat) continue;
        seat->Unpark(seat->GetSpawnPosition(), seat->GetSpawnRotation());
        if (INpcInCar* npc = seat->NpcInCar()) npc->Dispose();
        seat->Clear();
    }
    TakenSeatsCount = 0;
}

}  // namespace city
