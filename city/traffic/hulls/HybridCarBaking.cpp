/*
 * Prepares cars that are shown, and perhaps driven, by a scene object instead of their own mesh.
 * Baking gives a car authored for this its steering angle and hull adapter, while FitForHull
 * converts any template with a hybrid type to the hybrid type in force. Both leave a car that a
 * hull can drive with its scene movement disabled at first.
 */
#include "city/traffic/hulls/HybridCarBaking.h"

#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/vehicles/HullAdapters.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/render/MeshComponents.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficCarHybridSceneEntityAuthoring) {
    using T = TrafficCarHybridSceneEntityAuthoring;
    field.Base<TrafficCarEntityAuthoring>();
    field("maxSteeringAngle", &T::maxSteeringAngle).Range(1, 90).Unit("°").Help("As the controller of its hull has it");
    field("interpolate", &T::interpolate).Help("Out of view the hull follows smoothly");
}

// The angle is authored in degrees but stored in radians, so 40° becomes about 0.7. While
// TrafficSceneMovementDisabled is on, the hull is not handed any driver input.
void TrafficCarHybridSceneEntityAuthoring::Bake(Baker& baker) {
    TrafficCarEntityAuthoring::Bake(baker);
    baker.Add(baker.Self(), CustomSteeringData{.MaxSteeringAngle = maxSteeringAngle * DegreesToRadians});
    baker.Add(baker.Self(), SceneAdapterComponent{.Interpolate = interpolate});
    baker.Add<TrafficSceneMovementDisabled>(baker.Self());
}

void FitForHull(EntityManager& entities, Entity car, EntityType own) {
    // There are hulls only for the type in force. A template of another hybrid type takes one of these, or keeps its mesh.
    const TrafficCommonSettingsConfigBlob& common = *entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference;
    const EntityType type = common.EntityType;
    if (!IsHybrid(own) || !IsHybrid(type)) return;
    const bool hullDrives = type == EntityType::HybridEntityScenePhysics;
    // The link tag counts only where hulls drive; under any other hybrid type a linked car gets
    // the ordinary hybrid pool components.
    const bool isLinked = hullDrives && entities.Has<HybridLinkedEntityTag>(car);
    if (!entities.Has<TrafficWagonComponent>(car)) {  // it goes with its head
        PoolEntityUtils::AddPoolComponents(entities, car,
                                           isLinked ? EntityWorldType::LinkedHybridEntity : EntityWorldType::HybridEntity);
    }
    // The tag carries the type in force, not the template's own, so the hull is looked up among
    // those that exist.
    entities.Add(car, CarLoadHullTag{.TrafficEntityType = type});
    // The hull brings its own looks, so the mesh goes from the car and from the separate entity
    // that may show it. Otherwise the car would be drawn twice.
    entities.Remove<MeshReference>(car);
    if (const auto* shown = entities.TryGet<CarRelatedHullComponent>(car); shown && shown->HullEntity)
        entities.Remove<MeshReference>(shown->HullEntity);

    if (!hullDrives) {
        entities.Add<CopyTransformToSceneObject>(car);
        // Added but switched off, so copying the pose to the scene object does not start with the
        // template. Adapter and culling below are only for hulls that drive.
        return entities.Switch<CopyTransformToSceneObject>(car, false);
    }
    entities.Add(car, ComponentSet::Of<SceneAdapterComponent, TrafficSceneMovementDisabled>());
    if (common.CullPhysics && !entities.Has<IgnoreCullPhysicsTag>(car))
        entities.Add(car, ComponentSet::Of<CullPhysicsTag, CustomCullPhysicsTag>());
}

}  // namespace city
