/*
 * Finds a rig's animator if none was assigned, and has the entity destroyed once the hit reaction
 * on the same object, if there is one, finishes its death effect.
 */
#include "city/crowd/PedestrianEntityRef.h"

#include "engine/animation/Animator.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PedestrianEntityRef) {
    field.Base<NpcHybridEntityRef>();
    field("animator", &PedestrianEntityRef::animator).Help("None: the first on the rig or below it");
}

void PedestrianEntityRef::OnCreate() {
    if (!animator) animator = Owner().GetInChildren<Animator>();
    if (auto* reaction = Owner().Get<INpcHitReaction>()) reaction->OnDeathEffectFinished.Add(this, [this] { DestroyEntity(); });
}

}  // namespace city
