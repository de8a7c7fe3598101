/*
 * Registers the component: the canvas as a described field, the health and the death flag as
 * networked variables.
 */
#include "game/world/combat/Health.h"

#include "engine/net/Networked.h"

namespace game {

COMPONENT(Health) { field("HealthCanvas", &Health::HealthCanvas); }
NETWORKED(Health, "Health") {
    net.Variable(&Health::currentHealth);
    net.Variable(&Health::isDeath);
}

}  // namespace game
