/*
 * Keeps track of who sits in a car and moves people in and out. On entering, a service puts a
 * seated figure in the seat, while the character who came is parked below it, switched off. On
 * leaving, the service brings a character out at a place with room, and only then is the figure
 * disposed of and the seat cleared. Shots at the car are first offered to whoever can be hit in a
 * window, and a deadly one makes him fall out. TakenSeatsCount is changed by hand along these
 * paths, so a new way in or out must change it too.
 */
#include "city/npc/CarSlots.h"

#include "city/core/HybridEntity.h"
#include "city/npc/seats/ExitPlace.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/people/Fallen.h"
#include "engine/people/Person.h"
#include "engine/physics/RigidBody.h"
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
    // Set before the object is switched off below, or the weapon would be released by that. Unpark
    // sets it back once the object is on again.
    if (auto* weapons = enteredNpc.Get<NpcWeaponHolder>()) weapons->ReleaseWeaponOnDisable = false;
    enteredSourceNpc_ = enteredNpc;
    // Has to be read before SetParent replaces it; Unpark hangs the character there again.
    enteredSourceNpcParent_ = enteredNpc.Parent();
    enteredNpc.SetParent(&Owner());
    enteredNpc.SetLocalPosition(Zero);  // a camera may go on following it
    enteredNpc.SetActive(false);
}

// Null means that nobody is parked here, which the service takes as its cue to ask a factory
// instead. The reference is emptied at once, so a second call cannot bring out the same character
// again.
SceneObject* CarSlot::Unpark(const Vec3& position, const Quat& rotation) {
    SceneObject* npc = enteredSourceNpc_.Get();
    if (!npc) return nullptr;
    enteredSourceNpc_ = nullptr;
    npc->SetParent(enteredSourceNpcParent_.Get());
    npc->SetPositionAndRotation(position, rotation);
    // An object that is switched on is as if new.
    auto* health = npc->Get<IHealth>();
    // Read before the switch and put back after it, so that somebody who got in with 40 also gets
    // out with 40.
    const int left = health ? health->CurrentHealth() : 0;
    npc->SetActive(true);
    if (health) health->Initialize(left);
    if (auto* weapons = npc->Get<NpcWeaponHolder>()) weapons->ReleaseWeaponOnDisable = true;
    return npc;
}

// Only forgets. Whoever calls this must have disposed of the seated figure and dealt with the
// parked character before, as neither can be reached through the seat afterwards.
void CarSlot::Clear() {
    npcInCar_ = nullptr;
    enteredSourceNpc_ = enteredSourceNpcParent_ = nullptr;
}

Vec3 CarSlot::Outwards() const { return Owner().Right() * static_cast<float>(side); }
Vec3 CarSlot::GetSpawnPosition() const { return Owner().Position() + Outwards() * XSpawnOffset; }
Quat CarSlot::GetSpawnRotation() const { return LookRotation(Outwards()); }

// --- all of a car ---

void CarSlots::OnCreate() {
    // Comes before the numbering, so that Index matches the place in the list and the loop can
    // follow each reference.
    std::erase(carSlots, nullptr);  // a line of content that names no seat
    for (int i = 0; i < SlotCount(); ++i) {
        carSlots[i]->CarParent = Owner();
        carSlots[i]->Index = i;
    }
}

CarSlot* CarSlots::GetSlot(int index) const { return index >= 0 && index < SlotCount() ? carSlots[index].Get() : nullptr; }

CarSlot* CarSlots::GetEmptySlot() const {
    // The driver's seat is never offered here, even when it is the only free one.
    const auto isFree = [this](const Ref<CarSlot>& seat) { return seat && seat != driverSlot && !seat->NpcInCar(); };
    const auto found = std::ranges::find_if(carSlots, isFree);
    return found != carSlots.end() ? found->Get() : nullptr;
}

CarSlot* CarSlots::EnterCar(std::string_view npcId, SceneObject* enteredNpc, bool driver,
                            const std::function<void(CarSlot&)>& onNpcEntered) {
    // Driver and passenger do not stand in for each other: a driver who finds his seat taken gets
    // none, though others may be free.
    CarSlot* seat = driver ? (HasDriver() ? nullptr : driverSlot.Get()) : HasSlots() ? GetEmptySlot() : nullptr;
    if (!seat || !npcInteractCarService_ || !npcInteractCarService_->Enter(*seat, npcId, enteredNpc, driver)) return nullptr;
    // Counted only after the service has agreed, and before the callback, which thus sees a filled
    // seat and the new count.
    ++TakenSeatsCount;
    if (onNpcEntered) onNpcEntered(*seat);
    return seat;
}

// A body that takes the place of a seated character appears in its pose. The object itself stays at the height of the ground,
// where the dark spot below the fallen is drawn: without it they seem to float.
static void SitLike(SceneObject& seated, const Vec3& place, SceneObject& other) {
    // Copies the pose joint by joint, which needs a body on both sides; without one the other
    // object stays where it was put.
    const auto *from = seated.Get<Person>(), *to = other.Get<Person>();
    if (!from || !to || !from->HasBody() || !to->HasBody()) return;
    if (!seated.IsActive()) {  // out of sight, and not in any pose yet
        seated.SetActive(true);
        // An advance by no time makes the animator work out a pose without moving it on, so there
        // are bones to copy.
        if (auto* animator = seated.Get<Animator>()) animator->Advance(0);
    }
    const float ground = other.Position().y;
    other.SetPositionAndRotation(place, seated.Rotation());
    for (const Bone bone : AllBones) {
        to->BoneObject(bone).SetLocalPosition(from->BoneObject(bone).LocalPosition());
        to->BoneObject(bone).SetLocalRotation(from->BoneObject(bone).LocalRotation());
    }
    SceneObject& hips = to->BoneObject(Bone::Hips);
    // Taken while the object is still at the seat, and put back once it has been lowered. With the
    // seat at 0.6 m and the ground at 0, the object sinks by 0.6 m and the hips stay where they
    // were in the world.
    const Vec3 inSeat = hips.Position();
    other.SetPosition({place.x, ground, place.z});
    hips.SetPosition(inSeat);
}

SceneObject* CarSlots::Exit(CarSlot& seat) { return Exit(seat, /*isDead=*/false); }

// Needs a service and somebody in the seat. The figure must last until the service and SitLike are
// done, since the police copy his state from it and SitLike his pose. Clear comes after Dispose,
// and the count falls even if no character came out.
SceneObject* CarSlots::Exit(CarSlot& seat, bool isDead) {
    INpcInCar& npc = *seat.NpcInCar();
    const auto* character = npc.Transform().Get<INpcIDProvider>();
    const auto [place, rotation] = FindExit(seat);
    SceneObject* leaving = npcInteractCarService_->Exit(seat, character ? character->ID() : "", place, rotation,
                                                        /*isDriver=*/driverSlot == &seat);
    if (isDead && leaving) SitLike(npc.Transform(), seat.Owner().Position(), *leaving);
    npc.Dispose();
    seat.Clear();
    --TakenSeatsCount;
    return leaving;
}

void CarSlots::ExitCarAll(bool includeDriver, const std::function<void(SceneObject&, bool)>& onExit) {
    if (!npcInteractCarService_) Log::Information("CarSlots {} NpcInteractCarService not found", Name());
    // Walks over a copy, so that onExit may change carSlots without upsetting the loop.
    for (const Ref<CarSlot>& seat : std::vector(carSlots)) {
        const bool isDriver = seat == driverSlot;
        if (!seat || !seat->NpcInCar() || (isDriver && !includeDriver) || !npcInteractCarService_) continue;
        SceneObject* leaving = Exit(*seat);
        if (leaving && onExit) onExit(*leaving, isDriver);
    }
}

void CarSlots::FallOut(CarSlot& seat, const Throw& how) {
    const SceneObject* fallen = Exit(seat, /*isDead=*/true);
    if (!fallen) return;
    // The damage goes to the character who came out, as the seated figure is gone by now. Outwards
    // needs only the seat's own object and side, so it still holds for a cleared seat.
    if (auto* health = fallen->Get<IHealth>()) health->TakeDamage(DeadlyDamage, fallen->Position(), seat.Outwards());
    ThrowLimp(*fallen, how);
}

void CarSlots::FallOut(CarSlot& seat) {
    constexpr float Aside = 5;  // m/s
    const auto* body = Owner().Get<RigidBody>();
    // The car's speed carries over: from a car at 10 m/s one leaves with 10 m/s along the road and
    // 5 m/s to the side of the door.
    FallOut(seat, Throw::OutOfCar((body ? body->Velocity() : Zero) + seat.Outwards() * Aside));
}

// They come down beside the wreck.
void CarSlots::ThrowOutAll() {
    constexpr float Aside = 2.5f, Lift = 3;  // m/s
    for (const Ref<CarSlot>& seat : std::vector(carSlots)) {
        if (seat && seat->NpcInCar() && npcInteractCarService_) {
            // Here the car's own speed is left out, unlike in FallOut without a throw.
            const Vec3 speed = seat->Outwards() * Aside + Up * Lift;
            FallOut(*seat, {.Feet = speed, .Head = speed});
        }
    }
}

// Works on the flat, so height plays no part. For a shot along z from the origin, a chest at x
// 0.3, z 4 is 0.3 m off the line and counts with distance 4; at x 0.7 it does not. Somebody up to
// half a metre behind the point still counts, and of several the nearest wins.
CarSlots::SeatInLine CarSlots::FindShot(const Vec3& point, const Vec3& direction) const {
    constexpr float HalfWidth = 0.5f;  // metres, with the step from the shooter's eye to his muzzle
    const Vec3 way = NormalizedSafe(Flat(direction));
    SeatInLine nearest;
    for (const Ref<CarSlot>& seat : carSlots) {
        const auto* person = seat ? dynamic_cast<const NpcInCar*>(seat->NpcInCar()) : nullptr;
        // Chest gives nothing for a figure that is switched off, so people who hide in the car are
        // not found.
        const std::optional<Vec3> chest = person && person->canBeShot ? person->Chest() : std::nullopt;
        if (!chest) continue;
        const Vec3 there = Flat(*chest - point);
        const float along = Dot(there, way);
        if (along < -HalfWidth || (nearest.Seat && along >= nearest.Distance) || Distance(there, way * along) > HalfWidth)
            continue;
        nearest = {seat.Get(), along};
    }
    return nearest;
}

// False tells the caller that nobody inside took the shot, so that the car itself has to.
bool CarSlots::TakeShot(int damage, const Vec3& point, const Vec3& direction) {
    CarSlot* struck = FindShot(point, direction).Seat;
    auto* health = struck ? struck->NpcInCar()->Transform().Get<IHealth>() : nullptr;
    const World* world = World::FindDefault();
    if (!health || (world && !IsAnybodyHurt(world->Entities()))) return false;
    // Equal is enough: with 30 left, a shot of 30 throws him out and one of 29 leaves him seated
    // with 1. The deadly damage is dealt in FallOut, to the character outside.
    if (health->CurrentHealth() <= damage) {
        FallOut(*struck);
        return true;
    }
    health->TakeDamage(damage, point, direction);
    if (auto* reaction = struck->NpcInCar()->Transform().Get<INpcHitReaction>()) reaction->HandleHitReaction(point, direction);
    return true;
}

SceneObject* CarSlots::ExitDriver() {
    if (!HasDriver()) return nullptr;
    // Read before Clear forgets it. Nothing is unparked here: the character comes back still
    // switched off below the seat, and the caller has to place him. Null if none was parked.
    SceneObject* source = driverSlot->EnteredSourceNpc();
    driverSlot->NpcInCar()->Dispose();
    driverSlot->Clear();
    --TakenSeatsCount;
    return source;
}

// The car goes back to its pool. A character that waits below a seat gets out first.
void CarSlots::OnDisable() {
    for (const Ref<CarSlot>& seat : carSlots) {
        if (!seat) continue;
        // Must come before Clear, which would forget who waits. It goes without the service and
        // without a search for room, straight to the door.
        seat->Unpark(seat->GetSpawnPosition(), seat->GetSpawnRotation());
        if (INpcInCar* npc = seat->NpcInCar()) npc->Dispose();
        seat->Clear();
    }
    TakenSeatsCount = 0;
}

}  // namespace city
