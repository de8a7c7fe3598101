#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/RecordRef.h"

// Culling. Every distance in the city is measured from the cull point, and decides whether an entity is shown, only simulated,
// or taken back.
namespace city {

enum class CullMethod : int32_t {
    CalculateDistance,  // by the distance to the cull point alone
    CameraView,         // outside the main camera's view, other distances apply
};

// The distances of a scene. Compare squares.
struct CullSystemConfig {
    bool HasCull = true;
    bool IgnoreY = false;
    city::CullMethod CullMethod = city::CullMethod::CalculateDistance;
    float MaxDistance = 0;
    float VisibleDistance = 0;
    float PreinitDistance = 0;
    float MaxDistanceSQ = 0;
    float VisibleDistanceSQ = 0;
    float PreinitDistanceSQ = 0;
    // CameraView only
    float ViewPortOffset = 0;
    float BehindMaxDistanceSQ = 0;
    float BehindVisibleDistanceSQ = 0;
    float BehindPreinitDistanceSQ = 0;

    friend bool operator==(const CullSystemConfig&, const CullSystemConfig&) = default;
};
struct CullSystemConfigReference {
    RecordRef<CullSystemConfig> Config;
};

enum class CullState : int8_t {
    Culled = -1,        // beyond the maximum distance
    Uninitialized = 0,  // not yet computed
    InViewOfCamera = 1,
    PreInitInCamera = 2,  // soon to be seen; only for entities with PreInitInCameraTag
    CloseToCamera = 3,    // within the maximum distance, but not worth showing
};
struct CullStateComponent : Switchable {
    CullState State = CullState::Uninitialized;
};

// Exactly the tag of the state is on, once it has been computed. Until then all are.
struct InViewOfCameraTag : Switchable {};
struct PreInitInCameraTag : Switchable {};
struct InPermittedRangeTag : Switchable {};
struct CulledEventTag : Switchable {};

// Distances of one entity's own, in place of the scene's. Not for the camera method.
struct CullSharedConfig : Shared {
    bool IgnoreY = false;
    float MaxDistanceSQ = 0;
    float VisibleDistanceSQ = 0;
    float PreinitDistanceSQ = 0;
    friend bool operator==(const CullSharedConfig&, const CullSharedConfig&) = default;
};
// The same for the camera method.
struct CullCameraSharedConfig : Shared {
    bool IgnoreY = false;
    float MaxDistanceSQ = 0;
    float VisibleDistanceSQ = 0;
    float PreinitDistanceSQ = 0;
    float ViewPortOffset = 0;
    float BehindMaxDistanceSQ = 0;
    float BehindVisibleDistanceSQ = 0;
    float BehindPreinitDistanceSQ = 0;
    friend bool operator==(const CullCameraSharedConfig&, const CullCameraSharedConfig&) = default;
};

// The one entity with this is the cull point.
struct CullPointTag {};

// Its first cull state is still to be set, at the end of baking.
struct CullStateBakingTag : BuildTime {};

// Which states an entity can have.
enum class CullStateList : uint8_t { Default, PreInit };

namespace CullComponentsExtension {

// What makes an entity cullable.
ComponentSet GetComponentSet(CullStateList list = CullStateList::Default);
// Lets a query find only entities that are near enough for the state. Those that are merely not culled count as in view,
// unless `addViewOfCameraComponent` asks for the tag.
void InitStateQuery(QueryBase& query, CullState state, bool addViewOfCameraComponent = false);
// Whether designers may choose the state for entities of the list.
bool IsAvailable(CullState state, CullStateList list);

}  // namespace CullComponentsExtension

}  // namespace city
