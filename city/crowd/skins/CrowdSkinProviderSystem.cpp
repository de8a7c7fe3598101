/*
 * Builds the table of crowd skins with their clips and material instances, and gives instances
 * back when their holders stop using them. CreateBlobEntity puts the table on the provider's own
 * entity, beside a buffer that counts the holders of each instance; one index serves the
 * materials, their ids and that buffer. Lookups by skin and hash read the table, while animation
 * changes are only left as a request behind UpdateSkinTag. The cleaner runs before the provider,
 * so instances freed in a frame are free when the provider's turn comes.
 */
#include "city/crowd/CrowdSkinProviderSystem.h"

#include "engine/entities/World.h"
#include "engine/scene/Stage.h"

namespace city {

struct CrowdAnimatorTransitionSystem;

// FirstClip serves as the range check, so a bad skin index or a skin without clips gives null
// before the array is indexed. The result points into the blob and must not outlive it.
const ClipBlobData* AnimationBlob::FindClip(int skinIndex, int32_t animationHash) const {
    if (!FirstClip(skinIndex)) return nullptr;
    const std::vector<ClipBlobData>& clips = SkinDataArray[skinIndex].Clips;
    const auto found = std::ranges::find(clips, animationHash, &ClipBlobData::AnimationHash);
    return found == clips.end() ? nullptr : &*found;
}

const ClipBlobData* AnimationBlob::FirstClip(int skinIndex) const {
    const bool exists = skinIndex >= 0 && skinIndex < std::ssize(SkinDataArray) && !SkinDataArray[skinIndex].Clips.empty();
    return exists ? &SkinDataArray[skinIndex].Clips.front() : nullptr;
}

ClipBlobData AnimationBlob::GetClipData(int skinIndex, int32_t animationHash) const {
    const ClipBlobData* clip = FindClip(skinIndex, animationHash);
    return clip ? *clip : ClipBlobData();
}

// Neither index is checked. The instance counts across all skins, not within this one.
MeshReference AnimationBlob::LookOf(int skinIndex, int instance) const {
    return {.Mesh = SkinDataArray[skinIndex].Mesh, .Material = MaterialIndexToInstance[instance]};
}

// An index out of range or an instance without holders is refused, so a count cannot fall below
// zero.
bool TryToRemoveIndex(Elements<TakenInstanceElement> instances, int takenMeshIndex) {
    if (takenMeshIndex < 0 || takenMeshIndex >= std::ssize(instances) || instances[takenMeshIndex].Holders == 0) return false;
    --instances[takenMeshIndex].Holders;
    return true;
}

// NoAnimation is refused and leaves an earlier request as it was. Any other hash overwrites a
// request still pending, so the last one wins.
bool AnimEntitiesUtils::UpdateAnimation(SkinUpdateComponent& request, Touch<UpdateSkinTag> pending, int32_t animationHash,
                                        bool uniqueMaterial) {
    if (animationHash == AnimUtils::NoAnimation) return false;
    request.NewAnimationHash = animationHash;
    request.UniqueAnimation = uniqueMaterial;
    pending.Switch(true);
    return true;
}

void ShaderUtils::AddShaderComponents(CommandBuffer& commands, Entity entity, bool includeTransition) {
    commands.Add<ShaderPlaybackTime>(entity);
    // Without the four components below, an entity never matches the query of
    // CrowdAnimatorTransitionSystem and cannot walk a graph.
    if (!includeTransition) return;
    commands.Add<ShaderTargetPlaybackTime>(entity);
    commands.Add<ShaderTransitionTime>(entity);
    commands.Add<ShaderTargetFrameStepInvData>(entity);
    commands.Add<ShaderTargetFrameOffsetData>(entity);
}

namespace {

// By its GUID, since optional clips shift the positions.
const AnimationCollectionContainer::AnimationData* EntryOf(const AnimationCollectionContainer& collection, const SkinData& skin,
                                                           int position) {
    const AnimationData& clip = skin.Animations[position];
    return clip.Guid.empty() ? collection.GetAnimation(position) : collection.GetAnimation(clip.Guid);
}

// All instances of a skin have its one mesh, so they are drawn in one call.
void AddSkin(AnimationBlob& blob, const SkinData& skin, const AnimationCollectionContainer& collection) {
    // The skin gets its entry even if every clip is skipped below, so skin indices stay equal to
    // positions in the factory's container.
    SkinAnimationData& made = blob.SkinDataArray.emplace_back(SkinAnimationData{.Mesh = MeshNamed(skin.Mesh)});
    for (int position = 0; position < std::ssize(skin.Animations); ++position) {
        const AnimationData& clip = skin.Animations[position];
        const auto* entry = EntryOf(collection, skin, position);
        // The first index is read before any material is added. With 5 materials present and a
        // count of 3, the clip owns 5, 6 and 7, its range ends at 8, and the next clip starts
        // there. A clip without an entry gets one instance.
        const int first = static_cast<int>(blob.Materials.size()), count = entry ? entry->GetInstanceCount() : 1;
        if (clip.IsEmpty() || clip.AnimationHash == AnimUtils::NoAnimation || count == 0) continue;
        made.Clips.push_back({clip, clip.AnimationHash, first, first + count, entry && entry->AllowDuplicate});
        for (int instance = 0; instance < count; ++instance) {
            Material& material = *blob.Materials.emplace_back(skin.Material->Copy());
            CrowdSkinFactory::InitMaterial(material, clip);
            // Pushed in step with Materials, so one index finds both the material and its id.
            blob.MaterialIndexToInstance.push_back(material.Id());
        }
    }
}

}  // namespace

struct GlobalTimeUpdateSystem : System {
    const ValueId globalTime_{Constans::GlobalTime};

    void OnUpdate() override { GlobalValues()[globalTime_] = Time().Elapsed; }
};

struct EntityTimeSystem : System {
    void OnCreate() override { Entities().Add<EntityTime>(Self()); }
    void OnUpdate() override {
        // Without a current stage, EngineTime keeps its last value.
        if (const Stage* stage = Stage::FindCurrent())
            Entities().Edit<EntityTime>(Self()).EngineTime = static_cast<float>(stage->Time.Now().Elapsed);
    }
};

// Takes the instances back from those who are gone, or no longer show their crowd skin.
struct CrowdSkinTakenAnimationCleanerSystem : System {
    Query<const TakenAnimationDataComponent, NotOn<GPUSkinTag>> withoutCrowdSkin_;
    Query<const TakenAnimationDataComponent, Off<HasSkinTag>> unloaded_;
    Singleton<AnimationBlobReference> skins_;

    void OnUpdate() override {
        for (const Entity holder : withoutCrowdSkin_.Snapshot()) Release(holder);
        // This snapshot is taken after the first loop, which has removed the component from its
        // holders, so nobody who matches both queries is released twice.
        for (const Entity holder : unloaded_.Snapshot()) Release(holder);
    }
    // The index is read before the component that holds it is removed. If it is not valid, no
    // count changes, but the holder still loses the component.
    void Release(Entity holder) {
        TryToRemoveIndex(Entities().Buffer<TakenInstanceElement>(skins_.Carrier()),
                         Entities().Get<TakenAnimationDataComponent>(holder).TakenMeshIndex);
        Entities().Remove<TakenAnimationDataComponent>(holder);
        // The holder may have lost its SkinAnimatorData already, hence the null check.
        if (auto* skin = Entities().TryEdit<SkinAnimatorData>(holder)) skin->UniqueAnimation = false;
    }
};

SYSTEM(CrowdSkinProviderSystem).In<InitializationPhase>().After<CrowdSkinTakenAnimationCleanerSystem>();
SYSTEM(GlobalTimeUpdateSystem).In<InitializationPhase>().After<CrowdAnimatorTransitionSystem>();
SYSTEM(EntityTimeSystem).In<InitializationPhase>().After<GlobalTimeUpdateSystem>();
SYSTEM(CrowdSkinTakenAnimationCleanerSystem).In<InitializationPhase>().After<EntityTimeSystem>();

// The provider starts disabled and creates its three helper systems itself.
void CrowdSkinProviderSystem::OnCreate() {
    Enabled = false;
    GetWorld().CreateSystem<GlobalTimeUpdateSystem>();
    GetWorld().CreateSystem<EntityTimeSystem>();
    GetWorld().CreateSystem<CrowdSkinTakenAnimationCleanerSystem>();
}

Entity CrowdSkinProviderSystem::CreateBlobEntity() {
    AnimationBlob blob{.Factory = crowdSkinFactory};
    for (const SkinData& skin : crowdSkinFactory->characterAnimationContainer)
        AddSkin(blob, skin, *crowdSkinFactory->animationCollectionContainer);

    // What was taken of earlier skins means nothing among these.
    for (const Entity holder : Query<Present<TakenAnimationDataComponent>>(Entities()).Snapshot())
        Entities().Remove<TakenAnimationDataComponent>(holder);
    // Read before the blob is moved into its record, after which its vectors can no longer be
    // relied on.
    const size_t instanceCount = blob.Materials.size();
    Entities().Add(Self(), AnimationBlobReference{MakeRecord(std::move(blob))});
    Elements<TakenInstanceElement> instances = Entities().AddBuffer<TakenInstanceElement>(Self());
    // Emptied first, so that a repeated call starts over with one element for each new material.
    instances.Clear();
    for (size_t i = 0; i < instanceCount; ++i) instances.Add({});
    return Self();
}

}  // namespace city
