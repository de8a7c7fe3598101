/*
 * Bakes the settings of a navigation obstacle onto an entity together with the tag that asks for
 * loading, and describes the settings of the loader.
 */
#include "city/vehicles/NavMeshObstacleAuthoring.h"

#include "city/vehicles/CarEntityAuthoringBase.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"

namespace city {

COMPONENT(NavMeshObstacleAuthoring) { DescribeObstacle(field); }
BAKER(NavMeshObstacleAuthoring) {
    baker.Add(baker.Self(), NavMeshObstacleData{authoring});
    baker.Add<NavMeshObstacleLoadTag>(baker.Self());
}
EDIT_ACTION(NavMeshObstacleAuthoring, "Fit to bounds", &NavMeshObstacleAuthoring::FitToBounds);

// Works only when a CarEntityAuthoringBase sits on the same object; otherwise the values stay
// untouched. Center and Size set by hand are overwritten.
void NavMeshObstacleAuthoring::FitToBounds() {
    const auto* car = Owner().Get<CarEntityAuthoringBase>();
    if (!car) return;
    const BoundsComponent bounds = car->GetBounds();
    Center = bounds.Center;
    Size = bounds.Size;
}

COMPONENT(TrafficNavMeshLoaderConfigAuthoring) {
    using T = TrafficNavMeshLoaderConfig;
    // The offset is the total growth, not the growth per side: 0.5 makes a width of 2 into 2.5.
    field("sizeOffset", &T::SizeOffset).Range(0, 5).Unit("m").Help("Added to the width and the length of an obstacle");
    field("loadOnlyInView", &T::LoadOnlyInView).Help("Plans lead only round the cars in view");
    field("loadFrequency", &T::LoadFrequency).Range(0, 5).Unit("s").Help("Shortest time between two obstacles of one car");
}

}  // namespace city
