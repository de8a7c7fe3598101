#pragma once

#include "city/graph/SubSceneChunkCreator.h"

// What a tool needs to remember that moves a scene's roads, lights, props and ground below its SubScene, and back. These
// components only keep that data: a CityBuilder puts all of it there when the scene loads.
namespace engine {
class Collider;
class PhysicsShapeAuthoring;
}  // namespace engine

namespace city {

class CitySettingsInitializerRoot;
class ConfigRoot;
class PedestrianNode;
class RoadParent;

struct PedestrianNodeConnection {
    Ref<PedestrianNode> SceneNode;
    int SourceHash = 0;
    Vec3 SourcePosition{0, 0, 0};
};

// The links between the pedestrian nodes that were moved and those that stayed.
class PedestrianNodeTransferService : public Component {
public:
    static constexpr float CellHashSize = 0.1f;  // metres

    std::vector<PedestrianNodeConnection> pedestrianNodeConnections;
    std::vector<Ref<PedestrianNode>> duplicateNodes;

    int DuplicateCount() const { return static_cast<int>(duplicateNodes.size()); }
};

enum class ProccesingType : int32_t { DisableCollider, DisableObject, StayPrevious };
enum class ColliderType : int32_t { Legacy, PhysicsShape };
enum class SubSceneType : int32_t { RoadScene, ChunkSubscene };

struct ObjectProcessSettings {
    int Layer = 0;
    int TagIndex = 0;
    bool PreinitLayer = false;
    ProccesingType LegacyColliderPerfType = ProccesingType::DisableObject;
};
struct PhysicsObject {
    Ref<PhysicsShapeAuthoring> SceneShape;
    Ref<engine::Collider> Collider;
    city::ColliderType ColliderType = ColliderType::Legacy;
    city::SubSceneType SubSceneType = SubSceneType::RoadScene;
    int SourceHash = 0;
};

// The colliders of which the SubScene has copies.
class PhysicsShapeTransferService : public Component {
public:
    static constexpr float CellHashSize = 0.1f;  // metres

    Ref<SceneObject> customRootSearch;
    bool cleanComponents = true;
    bool cleanChilds = true;
    SearchType searchType = SearchType::ByTag;
    int layerCount = 1;
    std::vector<ObjectProcessSettings> layersData = std::vector<ObjectProcessSettings>(3);
    bool newLayer = false;
    int newLayerValue = 0;
    std::vector<PhysicsObject> physicsObjects;

    bool ByTagSearch() const { return searchType == SearchType::ByTag; }
    bool ByLayerSearch() const { return searchType == SearchType::ByLayer; }
};

class EntityRootSubsceneGenerator : public Component {
public:
    Ref<SceneObject> trafficLightRoot;
    Ref<SubSceneChunkCreator> subsceneCreator;
    Ref<CitySettingsInitializerRoot> citySettingsInitializer;
    Ref<PedestrianNodeTransferService> pedestrianNodeTransferService;
    Ref<PhysicsShapeTransferService> physicsShapeTransferService;
    Ref<SceneObject> entityRoadRootPrefab;
    bool moveTools = true;
    bool moveLights = true;
    bool moveProps = true;
    SearchType propsSearchType = SearchType::ByLayer;
    uint32_t propsLayer = 0;  // one bit for each layer
    std::string propsTag;
    bool moveSurface = false;
    SearchType searchType = SearchType::ByLayer;
    std::string groundTag;
    uint32_t groundLayer = 0;
    bool copyPhysicsShapes = false;
    bool physicsShapesIsCopied = false;
    Ref<SceneObject> entitySubScene;
    Ref<SceneObject> createdEntityRoadRoot;
    std::string entitySubSceneName = "EntitySubScene";
    Ref<ConfigRoot> configRootSource;
    Ref<RoadParent> roadParent;
    std::vector<Ref<SceneObject>> customPedestianNodes;

    // In the hybrid world lights, props and the ground stay scene objects.
    bool PellowSimulation() const;  // true without settings
    bool MoveLights() const { return moveLights && PellowSimulation(); }
    bool MoveProps() const { return moveProps && PellowSimulation(); }
    bool CopyPhysicsShapes() const { return copyPhysicsShapes && PellowSimulation(); }
    bool MoveSurfaceAvailable() const { return !CopyPhysicsShapes(); }
    bool CanSearchSurface() const { return searchType == SearchType::ByLayer ? groundLayer != 0 : !groundTag.empty(); }
    bool MoveSurface() const { return moveSurface && CanSearchSurface() && MoveSurfaceAvailable() && PellowSimulation(); }
    bool SubsceneChunksHasPhysics() const { return subsceneCreator && subsceneCreator->physicsShapesIsCopied; }
};

}  // namespace city
