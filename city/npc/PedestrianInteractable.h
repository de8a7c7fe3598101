#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

struct IHybridEntityRef;

// On a pedestrian's rig: what a player can talk to. It takes the pedestrian over, see PedestrianInteractUtils.
class PedestrianInteractable : public Component {
public:
    bool Activated() const { return activated_; }
    // Both are false when there was nothing to do.
    bool Activate();
    bool Deactivate();

    void OnCreate() override;
    void OnDisable() override { Deactivate(); }  // the next one to use the rig begins anew

private:
    Ref<IHybridEntityRef> hybridEntityRef_;
    bool activated_ = false;
};

}  // namespace city
