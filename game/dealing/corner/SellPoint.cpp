#include "game/dealing/corner/SellPoint.h"

#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(SellPoint) { field("inUse", &SellPoint::inUse); }

void SellPoint::SetInUse(bool isInUse) {
    inUse = isInUse;
    if (inUse) DeactivateTrigger();
    else ActivateTrigger();
}

void SellPoint::ActivateTrigger() { Ref(Owner().Get<BoxCollider>())->SetEnabled(true); }

void SellPoint::DeactivateTrigger() { Ref(Owner().Get<BoxCollider>())->SetEnabled(false); }

}  // namespace game
