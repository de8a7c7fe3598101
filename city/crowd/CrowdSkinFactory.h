#pragma once

#include "city/core/PedestrianSkinFactory.h"
#include "city/crowd/CrowdAnimations.h"
#include "city/crowd/CrowdAtlas.h"
#include "engine/render/Material.h"

namespace city {

// One clip of one skin: an animation of the collection, bound to a block.
struct AnimationData : BakedFrames {
    std::string Guid;
    std::string ClipName;
    int32_t AnimationHash = AnimUtils::NoAnimation;
};

// Its far look is the FarMesh of its mesh, which has the same vertices.
struct SkinData {
    std::string Key;
    std::string Mesh;
    std::shared_ptr<engine::Material> Material;
    std::vector<AnimationData> Animations;
    Ref<SceneObject> Ragdoll;  // a template; may be missing

    AnimationData* GetAnimationData(std::string_view guid);  // null when it has none
};

// The skins, by their index.
using CharacterAnimationContainer = std::vector<SkinData>;

enum class AnimBindingState : int32_t {
    Default,  // it was bound before
    Success,
    PartialSuccess,  // the names are only alike
    Failed,
};

// Holds the crowd skins of a scene. CrowdBaker puts them together, and CrowdSkinProviderSystem hands them to the entities.
class CrowdSkinFactory : public Component {
public:
    Ref<CrowdRecipe> crowd;
    float minAnimationTextMatchRate = 0.75f;  // of the length of a block's name, which that of an animation must make up

    Ref<AnimationCollectionContainer> animationCollectionContainer;
    CharacterAnimationContainer characterAnimationContainer;
    AnimationTextureDataMultiContainer animationTextureDataContainer;

    // Makes the skins of `crowd`, unless there are some. It also runs when the component is created.
    void CreateFactory();
    void OnCreate() override;
    void OnDestroy() override;  // takes the templates of the ragdolls along

    int SkinCount() const { return static_cast<int>(characterAnimationContainer.size()); }
    const SkinData* GetSkinData(int skinIndex) const;  // null outside the list
    // The clips of a skin stand in the order of the collection, the optional ones last. NoAnimation outside the lists.
    int32_t GetSavedAnimationHash(int skinIndex, int animationIndex) const;
    static void InitMaterial(Material& material, const BakedFrames& clip);

    // --- putting skins together; these need the collection, and a skin index that exists ---

    // A skin for each atlas that has none yet, with a clip for each mandatory animation, and a material.
    void AddEntries();
    void AddEntry(const std::string& key, const std::string& mesh);  // nothing when the key is taken
    bool HasKey(std::string_view key) const;
    bool ContainsMesh(std::string_view mesh) const;
    const AnimationTextureDataContainer* GetContainerOf(int skinIndex) const;  // the atlas of its mesh, or null
    void GenerateMaterial(int skinIndex);

    // Brings the clips of all skins into the order of the collection. Missing mandatory ones are added, unknown ones dropped.
    void ValidateAnimations();
    // Binds the skin's clips to the blocks of its atlas, by GUID or else by name; an optional animation is added if it has a
    // block. Clips that are bound stay so, unless `force`. The result has an element for each animation of the collection.
    std::vector<AnimBindingState> AutoBindAnimation(int skinIndex, bool force = false);
};

class PedestrianCrowdSkinFactory final : public CrowdSkinFactory,
                                         public IPedestrianSkinInfoProvider,
                                         public IPedestrianRagdollPrefabProvider {
public:
    int SkinCount() const override { return CrowdSkinFactory::SkinCount(); }
    std::vector<PedestrianRagdoll*> GetPrefabs() const override;
};

}  // namespace city
