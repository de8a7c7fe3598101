#pragma once

#include "city/crowd/Components.h"
#include "city/crowd/CrowdSkinFactory.h"
#include "engine/entities/System.h"

namespace city {

// One clip of one skin, as the systems read it. It is played by showing the skin's mesh with the material of one of its
// instances.
struct ClipBlobData : BakedFrames {
    int32_t AnimationHash = 0;
    int MinMeshIndex = 0, MaxMeshIndex = 0;  // its instances, without the last
    bool AllowDuplicate = false;

    bool IsUniqueSkin() const { return MaxMeshIndex - MinMeshIndex > 1; }
};

struct SkinAnimationData {
    MeshId Mesh = MeshId::None;
    std::vector<ClipBlobData> Clips;  // those that can be played
};

// All crowd skins of a world.
struct AnimationBlob {
    std::vector<SkinAnimationData> SkinDataArray;
    std::vector<std::shared_ptr<Material>> Materials;  // by the index of the instance, as are their ids
    std::vector<MaterialId> MaterialIndexToInstance;
    Ref<CrowdSkinFactory> Factory;

    // Null when there is no such skin, or it lacks the clip.
    const ClipBlobData* FindClip(int skinIndex, int32_t animationHash) const;
    const ClipBlobData* FirstClip(int skinIndex) const;
    // An empty record in place of null.
    ClipBlobData GetClipData(int skinIndex, int32_t animationHash) const;
    MeshReference LookOf(int skinIndex, int instance) const;
};
struct AnimationBlobReference {
    RecordRef<AnimationBlob> BlobRef;
};

// On the entity of the AnimationBlobReference, one for each instance. When all of a clip are taken, they are shared.
struct TakenInstanceElement : BufferElement {
    int Holders = 0;
};
bool TryToRemoveIndex(Elements<TakenInstanceElement> instances, int takenMeshIndex);  // false when nobody held it

// Makes the records above. It never updates, but it brings the clocks of the crowd and the cleaner of instances along.
class CrowdSkinProviderSystem : public System {
public:
    Ref<CrowdSkinFactory> crowdSkinFactory;

    void Initialize(CrowdSkinFactory& factory) { crowdSkinFactory = factory; }
    // Returns the entity that carries them. Called again, as for the next scene, it replaces them.
    Entity CreateBlobEntity();

private:
    void OnCreate() override;
    void OnUpdate() override {}
};

// Requests to a crowd skin. A hash of NoAnimation asks for nothing, and gives false.
namespace AnimEntitiesUtils {

bool UpdateAnimation(SkinUpdateComponent& request, Touch<UpdateSkinTag> pending, int32_t animationHash,
                     bool uniqueMaterial = false);

}  // namespace AnimEntitiesUtils

namespace ShaderUtils {

void AddShaderComponents(CommandBuffer& commands, Entity entity, bool includeTransition);

}  // namespace ShaderUtils

}  // namespace city
