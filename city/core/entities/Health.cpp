#include "city/core/Health.h"

#include "engine/baking/Baker.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(HealthAuthoring) { field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000); }
BAKER(HealthAuthoring) { baker.Add(baker.Self(), HealthComponent(authoring.maxHp)); }

}  // namespace city
