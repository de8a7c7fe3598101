/*
 * Fills a seat with a figure from a factory when somebody gets in, and brings a character out when
 * he leaves. The one who got in is preferred on the way out, and a new one is made only if none
 * was parked. The police also carry a person's state from character to figure and back, for which
 * the figure must still be in the seat during Exit.
 */
#include "city/npc/CarSlots.h"

namespace city {

INpcInCar* NpcInteractCarServiceBase::Enter(CarSlot& sourceSlot, std::string_view npcId, SceneObject* enteredNpc, bool) {
    INpcInCar* npc = GetNewNpc(sourceSlot, npcId);
    // Without a figure the person is left untouched, and the null makes EnterCar report that
    // nobody got in.
    if (npc) ProcessEnteredNpc(sourceSlot, enteredNpc);
    return npc;
}

INpcInCar* NpcInteractCarServiceBase::GetNewNpc(CarSlot& sourceSlot, std::string_view npcId) {
    INpcInCar* npc = npcInCarFactory_ ? npcInCarFactory_->GetNpc(npcId) : nullptr;
    if (!npc) return nullptr;
    SceneObject& object = npc->Transform();
    object.SetParent(&sourceSlot.Owner());
    object.SetLocalPosition(Zero);
    object.SetRotation(Identity);
    npc->Initialize(sourceSlot);
    // After Initialize, since the hiding place is mirrored by the side of the seat. SetNpcInCar
    // follows, and ProcessEnteredNpc finds the figure through it.
    npc->SnapHide();
    sourceSlot.SetNpcInCar(npc);
    return npc;
}

void NpcInteractCarServiceBase::ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc) {
    if (enteredNpc) sourceSlot.Park(*enteredNpc);
}

SceneObject* NpcInteractCarServiceBase::Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition,
                                             const Quat& spawnRotation, bool) {
    return Exit(npcFactory_, sourceSlot, npcId, spawnPosition, spawnRotation);
}

SceneObject* NpcInteractCarServiceBase::Exit(INpcFactory* npcFactory, CarSlot& sourceSlot, std::string_view npcId,
                                             const Vec3& spawnPosition, const Quat& spawnRotation) {
    if (SceneObject* parked = sourceSlot.Unpark(spawnPosition, spawnRotation)) return parked;
    return npcFactory ? npcFactory->Get(npcId, spawnPosition, spawnRotation) : nullptr;
}

// --- the police ---

void AINpcInteractCarService::ProcessEnteredNpc(CarSlot& sourceSlot, SceneObject* enteredNpc) {
    auto* seated = dynamic_cast<NpcBehaviourBase*>(sourceSlot.NpcInCar());
    const auto* source = enteredNpc ? enteredNpc->Get<NpcBehaviourBase>() : nullptr;
    if (seated) {
        // Copied before the base parks the source and switches it off. Somebody who comes without
        // a character starts with the default health.
        if (source) seated->Clone(source);
        else seated->SetHealth(DefaultNpcHealth);
        seated->WeaponHolder().SetFactionType(FactionType::City);
    }
    NpcInteractCarServiceBase::ProcessEnteredNpc(sourceSlot, enteredNpc);
}

SceneObject* AINpcInteractCarService::Exit(CarSlot& sourceSlot, std::string_view npcId, const Vec3& spawnPosition,
                                           const Quat& spawnRotation, bool isDriver) {
    SceneObject* leaving = NpcInteractCarServiceBase::Exit(sourceSlot, npcId, spawnPosition, spawnRotation, isDriver);
    if (auto* character = leaving ? leaving->Get<NpcBehaviourBase>() : nullptr) {
        // Shots into the car wound the seated figure, not the parked character, so the figure's
        // state is the newer one and replaces what Unpark has just restored.
        character->Clone(dynamic_cast<const NpcBehaviourBase*>(sourceSlot.NpcInCar()));
        character->WeaponHolder().SetFactionType(FactionType::City);
    }
    return leaving;
}

}  // namespace city
