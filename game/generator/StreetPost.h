#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine {
class RigidBody;
}

namespace game {

// Something slight at the roadside, such as a lamp. Vehicles knock it over, on each peer for itself, and it stands up again
// while nobody looks. It lies on the layer "Post".
class StreetPost final : public Component {
public:
    static constexpr float Mass = 60;  // kg

    bool IsDown() const { return static_cast<bool>(body_); }
    void KnockOver(const Vec3& push);  // m/s

private:
    Routine StandUpUnseen();

    Ref<RigidBody> body_;
};

}  // namespace game
