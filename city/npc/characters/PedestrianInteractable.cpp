/*
 * Switches the interaction of a pedestrian's entity on and off and remembers whether it is on.
 */
#include "city/npc/PedestrianInteractable.h"

#include "city/core/HybridEntity.h"
#include "city/pedestrians/PedestrianInteractUtils.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PedestrianInteractable) {}

void PedestrianInteractable::OnCreate() { hybridEntityRef_ = Owner().Get<IHybridEntityRef>(); }

bool PedestrianInteractable::Activate() {
    if (activated_ || !hybridEntityRef_ || !hybridEntityRef_->HasEntity()) return false;
    // Keeps the result, so a failed attempt can be repeated.
    return activated_ = PedestrianInteractUtils::Activate(hybridEntityRef_->RelatedEntity());
}

bool PedestrianInteractable::Deactivate() {
    // The flag is cleared even if the entity is gone. That it was set proves hybridEntityRef_ is
    // not null.
    if (!std::exchange(activated_, false) || !hybridEntityRef_->HasEntity()) return false;
    return PedestrianInteractUtils::Deactivate(hybridEntityRef_->RelatedEntity());
}

}  // namespace city
