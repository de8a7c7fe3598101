#include "city/core/EntityPools.h"
#include "engine/baking/Baker.h"
#include "engine/scene/Describe.h"

namespace city {

// The entity of an effect: the pools take it back when it is done with.
class VfxAuthoring : public Component {};
COMPONENT(VfxAuthoring) {}
BAKER(VfxAuthoring) { PoolEntityUtils::AddPoolComponents(baker.Entities(), baker.Self()); }

}  // namespace city
