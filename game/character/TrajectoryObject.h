#pragma once

#include "engine/physics/Queries.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Flies and falls until it hits something. A new round clears away all that are still in the air.
class TrajectoryObject final : public Component {
public:
    float gravity = -9.81f;  // m/s²
    float radius = 0.05f;
    float lifeTime = 10;  // s; it then goes back to its pool
    uint32_t layers = ~0u;

    Event<const Hit&> OnHit;

    void Launch(const Vec3& velocity, SceneObject* originator);  // whom it doesn't hit

    void OnStep() override;

private:
    Vec3 velocity_{0, 0, 0};
    Ref<SceneObject> originator_;
    float secondsLeft_ = 0;
};

}  // namespace game
