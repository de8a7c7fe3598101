#pragma once

#include "city/core/HybridEntity.h"

namespace engine {
class Animator;
}

namespace city {

// On the root of a pedestrian's rig. When the rig's INpcHitReaction has played a death, the entity goes back to its pool.
class PedestrianEntityRef final : public NpcHybridEntityRef {
public:
    Ref<Animator> animator;  // none: the first on the rig or below it

    void OnCreate() override;
};

// On a pedestrian who has a rig, beside the SceneObjectLink to it.
struct PedestrianAnimatorLink : Unhashed {
    Ref<engine::Animator> Animator;
};

}  // namespace city
