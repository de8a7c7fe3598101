#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/Component.h"

#include <limits>
#include <map>
#include <string>

namespace engine {
class MeshRenderer;
}

namespace city {

class EntityRootSubsceneGenerator;

enum class SearchType : int32_t { ByTag, ByLayer };

struct ChunkObjectData {
    Ref<SceneObject> SourceObject;
    std::vector<Ref<MeshRenderer>> RelatedMeshRenders;
};
struct SceneChunkData {
    // Around the positions of its objects, on the ground.
    Vec3 MinPosition{std::numeric_limits<float>::max()};
    Vec3 MaxPosition{-std::numeric_limits<float>::max()};
    std::vector<ChunkObjectData> ChunkObjects;

    Vec3 ChunkPosition() const { return (MinPosition + MaxPosition) * 0.5f; }
};

enum class PostProcessType : int32_t { DeleteComponent, DeleteObject };
struct PostProcessData {
    std::string ComponentTypeName;
    city::PostProcessType PostProcessType = PostProcessType::DeleteComponent;
};

// Cuts what stands in its scene into square chunks when that is baked. Each chunk becomes a section, which comes and goes
// with the cull point if the scene has a StreamingLevelConfigAuthoring. Only entities do: the objects belong below the
// SubScene.
class SubSceneChunkCreator : public Component {
public:
    enum class PositionSourceType : int32_t { ObjectPosition, MeshCenter };
    enum class DisableSourceObjectType : int32_t { MeshRenderer, Parent, ParentIfNoMesh };

    float chunkSize = 100;
    PositionSourceType positionSourceType = PositionSourceType::ObjectPosition;
    SearchType objectFindMethod = SearchType::ByTag;
    std::string targetTag;
    uint32_t targetLayer = 0;                 // one bit for each layer
    std::map<int, SceneChunkData> chunkData;  // by the key of their cell, as the last Create left them

    // Sorts the objects into chunks anew. Baking does so by itself.
    void Create();
    int GetOrAddChunk(const Vec3& position);  // its key
    Vec3 GetObjectPosition(const SceneObject& object) const;
    std::vector<SceneObject*> TryToFindObjects() const;

    // What follows is for tools that copy the objects of chunks elsewhere. Baking makes no copies, and uses none of it.
    Ref<EntityRootSubsceneGenerator> entityRootSubsceneGenerator;  // none: the first in the loaded scenes
    DisableSourceObjectType disableSourceObjectType = DisableSourceObjectType::MeshRenderer;
    bool assignNewLayer = false;
    uint32_t newObjectLayer = 0;  // the highest bit counts
    bool copyPhysicsShapes = false;
    bool physicsShapesIsCopied = false;
    bool postProcessNewObject = false;
    std::vector<PostProcessData> postProcessDatas;

    void SwitchSceneObjects(bool isActive);
    void PostProcessNewObject(SceneObject& copy) const;
    bool CreationIsAvailable() const;  // false when the shapes to be copied have been copied already
    void ClearButton();                // switches the objects on, and forgets the chunks
};

}  // namespace city
