/*
 * Bakes a police car: after the base class has done its part, the entity gets two more tags and
 * the police type.
 */
#include "city/npc/CarPoliceAuthoring.h"

#include "city/traffic/Components.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CarPoliceEntityAuthoring) { field.Base<CarEntityAuthoringBase>(); }

void CarPoliceEntityAuthoring::Bake(Baker& baker) {
    CarEntityAuthoringBase::Bake(baker);
    baker.Entities().Add(baker.Self(), ComponentSet::Of<CarPoliceTag, TrafficCustomRaycastTargetTag>());
    baker.Entities().Set(baker.Self(), CarTypeComponent{CarType::Police});
}

}  // namespace city
