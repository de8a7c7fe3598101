#include "city/npc/Controls.h"
#include "engine/scene/Describe.h"

namespace city {

// For a character that nobody leads: it wants nothing.
class EnemyNpcInputBehaviour : public Component, public IMotionInput, public IShootTargetProvider {
public:
    Vec3 MovementInput() const override { return Zero; }
    Vec3 FireInput() const override { return Zero; }
    bool HasTarget() const override { return false; }
    Vec3 GetTarget() override { return Zero; }
    std::optional<Vec3> GetShootDirection(const Vec3&) override { return std::nullopt; }
};
COMPONENT(EnemyNpcInputBehaviour) {}

}  // namespace city
