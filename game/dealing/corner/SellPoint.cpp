#include "game/dealing/corner/SellPoint.h"

#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(SellPoint) {}

std::vector<SellPoint*> SellPoint::All() { return Stage::Current().FindAll<SellPoint>(); }

void SellPoint::SetInUse(bool isInUse) {
    inUse = isInUse;
    Show();
}

void SellPoint::Offer(bool isOffered) {
    isOffered_ = isOffered;
    Show();
}

const SceneObject& SellPoint::SellPlayerPosition() const { return *Ref(Owner().FindChild("SellPlayerPosition")); }

void SellPoint::Show() {
    Ref(Owner().Child(0))->SetActive(CanBeTaken());
    Ref(Owner().Get<BoxCollider>())->SetEnabled(CanBeTaken());
}

}  // namespace game
