/*
 * Raises the alarm at the place of an explosion, then looks for bystanders in the sphere around
 * it, from each collider up through its parents, and harms them.
 */
#include "game/combat/Bystander.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/SceneObject.h"
#include "game/fright/Alarm.h"

namespace game {

void Bystander::HarmAround(const SceneObject& explosive, float radius, int32_t damage) {
    Alarm::Raise(explosive, explosive.Position(), Alarm::OfBlast);
    for (const Collider* near : OverlapSphere(explosive.Position(), radius, {.Triggers = false, .WorldOf = &explosive})) {
        if (Bystander* bystander = near->Owner().GetInParents<Bystander>()) bystander->Suffer(damage);
    }
}

}  // namespace game
