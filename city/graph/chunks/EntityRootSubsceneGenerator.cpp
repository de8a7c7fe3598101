/*
 * Gives the fields of the scene generator, of its two transfer services and of their records the
 * keys by which the engine's scene description knows them. The keys are string literals, so
 * renaming a member leaves its key alone, while a changed key no longer matches what was written
 * under the old one. The one method with logic answers from the city's general settings, which may
 * be absent.
 */
#include "city/graph/EntityRootSubsceneGenerator.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/core/ConfigRoot.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"

namespace city {

RECORD(PedestrianNodeConnection) {
    using T = PedestrianNodeConnection;
    field("SceneNode", &T::SceneNode);
    field("SourceHash", &T::SourceHash);
    field("SourcePosition", &T::SourcePosition);
}
COMPONENT(PedestrianNodeTransferService) {
    using T = PedestrianNodeTransferService;
    field("pedestrianNodeConnections", &T::pedestrianNodeConnections);
    field("duplicateNodes", &T::duplicateNodes);
}
RECORD(ObjectProcessSettings) {
    using T = ObjectProcessSettings;
    // The layer goes through the names in Layers, while TagIndex and PreinitLayer below are
    // described as they are.
    field("Layer", Named<Layers::Names>(&T::Layer));
    field("TagIndex", &T::TagIndex);
    field("PreinitLayer", &T::PreinitLayer);
    field("LegacyColliderPerfType", &T::LegacyColliderPerfType);
}
RECORD(PhysicsObject) {
    using T = PhysicsObject;
    field("SceneShape", &T::SceneShape);
    field("Collider", &T::Collider);
    field("ColliderType", &T::ColliderType);
    field("SubSceneType", &T::SubSceneType);
    field("SourceHash", &T::SourceHash);
}
COMPONENT(PhysicsShapeTransferService) {
    using T = PhysicsShapeTransferService;
    field("customRootSearch", &T::customRootSearch);
    field("cleanComponents", &T::cleanComponents);
    field("cleanChilds", &T::cleanChilds);
    field("searchType", &T::searchType);
    field("layerCount", &T::layerCount);
    field("layersData", &T::layersData);
    field("newLayer", &T::newLayer);
    field("newLayerValue", Named<Layers::Names>(&T::newLayerValue));
    field("physicsObjects", &T::physicsObjects);
}
COMPONENT(EntityRootSubsceneGenerator) {
    using T = EntityRootSubsceneGenerator;
    field("trafficLightRoot", &T::trafficLightRoot);
    field("subsceneCreator", &T::subsceneCreator);
    // May be empty: PellowSimulation checks it before it asks for the settings.
    field("citySettingsInitializer", &T::citySettingsInitializer);
    field("pedestrianNodeTransferService", &T::pedestrianNodeTransferService);
    field("physicsShapeTransferService", &T::physicsShapeTransferService);
    field("entityRoadRootPrefab", &T::entityRoadRootPrefab);
    field("moveTools", &T::moveTools);
    field("moveLights", &T::moveLights);
    field("moveProps", &T::moveProps);
    field("propsSearchType", &T::propsSearchType);
    field("propsLayer", Named<Layers::Names>(&T::propsLayer));
    field("propsTag", &T::propsTag);
    field("moveSurface", &T::moveSurface);
    field("searchType", &T::searchType);
    field("groundTag", &T::groundTag);
    field("groundLayer", Named<Layers::Names>(&T::groundLayer));
    field("copyPhysicsShapes", &T::copyPhysicsShapes);
    // SubSceneChunkCreator::CreationIsAvailable reads this too. While it is true, a creator with
    // its own copyPhysicsShapes set reports that it is not available.
    field("physicsShapesIsCopied", &T::physicsShapesIsCopied);
    field("entitySubScene", &T::entitySubScene);
    field("createdEntityRoadRoot", &T::createdEntityRoadRoot);
    field("entitySubSceneName", &T::entitySubSceneName);
    field("configRootSource", &T::configRootSource);
    field("roadParent", &T::roadParent);
    field("customPedestianNodes", &T::customPedestianNodes);
}

// True unless settings are found that say otherwise. Both a missing initializer and an initializer
// without general settings end in a null pointer here, and so in true; callers cannot tell that
// default from a setting.
bool EntityRootSubsceneGenerator::PellowSimulation() const {
    const auto* settings = citySettingsInitializer ? citySettingsInitializer->GetSettings<GeneralSettingDataCore>() : nullptr;
    return !settings || settings->PellowSimulation();
}

}  // namespace city
