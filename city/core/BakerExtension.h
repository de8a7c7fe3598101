#pragma once

#include "city/City.h"
#include "engine/baking/Baker.h"

namespace city {

// Leads from an object's entity to the further one that a baker made for its data.
struct BakerEntityRef : BuildTime {
    Entity LinkedEntity;
};

namespace BakerExtension {

// One more entity for the baker's object. GetEntity of the object finds this one.
inline Entity CreateAdditionalEntityWithBakerRef(Baker& baker, Place place) {
    const Entity extra = baker.Extra(place);
    baker.Add(baker.Self(place), BakerEntityRef{.LinkedEntity = extra});
    return extra;
}

inline Entity GetEntity(const EntityManager& entities, Entity entity) {
    const BakerEntityRef* linked = entities.TryGet<BakerEntityRef>(entity);
    return linked ? linked->LinkedEntity : entity;
}

}  // namespace BakerExtension
}  // namespace city
