/*
 * Finds out whether an object is in water by looking for a "Water" collider within a centimetre of
 * its position, so its origin counts and not its extent.
 */
#include "game/world/Water.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

namespace game {

bool IsInWater(const SceneObject& object) {
    constexpr float Point = 0.01f;  // metres
    const QueryFilter unaimed{.Layers = Layers::MaskOf("Unaimed"), .WorldOf = &object};
    return std::ranges::any_of(OverlapSphere(object.Position(), Point, unaimed),
                               [](const Collider* each) { return each->Owner().Tag() == "Water"; });
}

}  // namespace game
