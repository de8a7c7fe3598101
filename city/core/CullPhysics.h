#pragma once

#include "city/core/CullComponents.h"
#include "engine/entities/Query.h"
#include "engine/physics/Components.h"
#include "engine/scene/Component.h"

// Physics culling: a body that is out of view is parked, and comes back with its velocity. It is never destroyed for that.
namespace city {

// Its body takes part.
struct CullPhysicsTag {};
// It is parked like any other, but a system of its own room brings it back.
struct CustomCullPhysicsTag {};
// On a template: its copies keep their bodies, wherever they are.
struct IgnoreCullPhysicsTag {};
// Baking takes its body away.
struct RemovePhysicsTag : BuildTime {};

// Whether physics moves an entity now. A loop gets the index with Maybe<const PhysicsWorldIndex>.
inline bool IsLiveBody(const PhysicsWorldIndex* index) { return index && index->Value == PhysicsWorldIndex::Simulated; }

template <uint32_t Index, typename... Terms>
struct BodiesIn : Query<Terms..., Present<PhysicsWorldIndex>> {
    template <typename... Arguments>
    explicit BodiesIn(Arguments&&... arguments)
        : Query<Terms..., Present<PhysicsWorldIndex>>(std::forward<Arguments>(arguments)...) {
        this->Filter(PhysicsWorldIndex{.Value = Index});
    }
};
template <typename... Terms>
using LiveBodies = BodiesIn<PhysicsWorldIndex::Simulated, Terms...>;
// Those that are parked, and in view or about to be.
template <typename... Terms>
using BodiesToRevert = BodiesIn<PhysicsWorldIndex::Parked, Terms..., On<CullPhysicsTag>,
                                Any<InViewOfCameraTag, PreInitInCameraTag>, NotOn<InPermittedRangeTag>, NotOn<CulledEventTag>>;

// These three change what an entity is made of: call them for a Snapshot(), not from within a loop.
void ParkBody(EntityManager& entities, Entity body);
// It goes on with its VelocityComponent, without spin. Without one it is at rest.
void RevertBody(EntityManager& entities, Entity body);
// For good.
void RemoveBody(EntityManager& entities, Entity body);

// Lets physics culling park the body of its object.
class CullPhysicsEntityAuthoring : public Component {
public:
    bool preinitEnabling = false;  // it comes back a little before it is seen
};
// Keeps the body of a car alive while it is out of view.
class IgnoreCullPhysicsAuthoring : public Component {};
// Its object is baked without the body that it has.
class RemovePhysicsAuthoring : public Component {};

}  // namespace city
