// Crowd skins appear, change their clip and go. All of it only switches bits and writes values, but for taking an instance.
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/crowd/skins/LoadGPUSkinUtils.h"

namespace city {

// Declared for its name alone, to order InitGPUSkinSystem.
struct LoadHybridSkinSystem;

namespace {

// Applies the requests. It runs on one thread, since instances are taken in turn.
template <typename... Terms>
struct UpdateSkinSystemBase : System {
    Query<SkinUpdateComponent, SkinAnimatorData, MeshReference, ShaderPlaybackTime, ShaderTargetFrameOffsetData,
          ShaderTargetFrameStepInvData, Touch<UpdateSkinTag>, Maybe<TakenAnimationDataComponent>, On<HasSkinTag, UpdateSkinTag>,
          Terms...>
        npcQuery_{Required};
    Setting<AnimationBlobReference> skins_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        // One buffer for all pedestrians. It counts the holders of each mesh index.
        const Elements<TakenInstanceElement> instances = Entities().template SingleBuffer<TakenInstanceElement>();
        // Played at once: for somebody who is gone by a later point, nobody would give the instance back.
        CommandBuffer commands(Entities());
        npcQuery_.Each([&](Entity entity, SkinUpdateComponent& request, SkinAnimatorData& skin, MeshReference& look,
                           ShaderPlaybackTime& playback, ShaderTargetFrameOffsetData& targetOffset,
                           ShaderTargetFrameStepInvData& targetStep, Touch<UpdateSkinTag> pending,
                           const TakenAnimationDataComponent* held) {
            skin.StartAnimationTime = now;
            skin.CurrentAnimationHash = request.NewAnimationHash;
            // An ordinary request overwrites the times left by an earlier clip. One with
            // UniqueAnimation keeps the values that these three components hold already.
            if (!request.UniqueAnimation) {
                playback.Value = targetStep.Value = -1;
                targetOffset.Value = {-1, -1};
            }
            // If no clip is found, this stays untaken: the look is left as it was, but an instance
            // held from before is still given back below.
            LoadGPUSkinUtils::Instance instance;
            if (const ClipBlobData* clip = skins_->FindClip(skin.SkinIndex, request.NewAnimationHash)) {
                // The entity's index goes in beside the time, so that pedestrians served in the
                // same frame can draw different instances.
                instance = LoadGPUSkinUtils::TakeInstance(*clip, instances, GetRandomGen(now, entity.Index));
                look = skins_->LookOf(skin.SkinIndex, instance.Index);
            }
            skin.UniqueAnimation = instance.IsTaken;
            // The old instance goes back only after the new one is taken. Who holds 4 and asks for
            // the same clip again therefore moves on to a free 5 and does not get 4 back.
            if (held) TryToRemoveIndex(instances, held->TakenMeshIndex);
            if (instance.IsTaken) {
                // The component remembers which index is owed. It is there just as long as an
                // instance is held.
                commands.Add(entity,
                             TakenAnimationDataComponent{{}, skin.SkinIndex, skin.CurrentAnimationHash, instance.Index});
            } else if (held) commands.Remove<TakenAnimationDataComponent>(entity);
            // Cleared before the tag goes off, since an off tag tells the animator systems that
            // they may write the next request.
            request = {};
            pending.Switch(false);
        });
        commands.Play();
    }
};

}  // namespace

// Loads who is in view but has InPermittedRangeTag off. As MeshReference must be off, a skin that
// is visible already is not loaded over.
struct LoadGPUSkinSystem : LoadGPUSkinUtils::LoadSkinSystemBase<On<InViewOfCameraTag, GPUSkinTag>, Off<InPermittedRangeTag>,
                                                                Off<MeshReference>, Absent<DisableUnloadSkinTag>> {};
// No condition on the view: with DisableUnloadSkinTag the skin is loaded wherever the pedestrian
// is, and UnloadGPUSkinSystem leaves it alone.
struct LoadPermamentGPUSkinSystem
    : LoadGPUSkinUtils::LoadSkinSystemBase<On<DisableUnloadSkinTag, GPUSkinTag>, Off<MeshReference>> {};

// DisableUnloadSkinTag splits the pedestrians between this system and the next, so no request is
// applied by both.
struct UpdateGPUSkinSystem : UpdateSkinSystemBase<On<GPUSkinTag>, NotOn<InPermittedRangeTag>, Absent<DisableUnloadSkinTag>> {};
struct UpdatePermamentGPUSkinSystem : UpdateSkinSystemBase<On<DisableUnloadSkinTag>> {};

struct UnloadGPUSkinSystem : System {
    Query<Touch<MeshReference>, Touch<HasSkinTag>, On<HasSkinTag, MeshReference, GPUSkinTag>, NotOn<InViewOfCameraTag>,
          Absent<DisableUnloadSkinTag>>
        unseen_{Required};

    void OnUpdate() override {
        unseen_.Each([&](Entity pedestrian, Touch<MeshReference> look, Touch<HasSkinTag> hasSkin) {
            look.Switch(false);
            hasSkin.Switch(false);
            LoadGPUSkinUtils::StopPlaying(Entities(), pedestrian);  // it would hold up later states until it is seen again
        });
    }
};

// Gives the templates a look that exists, once. It stays switched off.
struct InitGPUSkinSystem : System {
    // The tag may be on or off, it only has to be there. IncludeTemplates is needed because the
    // query is after templates alone.
    Query<const SkinAnimatorData, Touch<MeshReference>, Present<GPUSkinTag>, On<TemplateTag>, IncludeTemplates> templates_{
        Required};
    Setting<AnimationBlobReference> skins_;

    void OnUpdate() override {
        templates_.Each([&](const SkinAnimatorData& skin, Touch<MeshReference> look) {
            // A skin without clips leaves the template's reference untouched.
            if (const ClipBlobData* clip = skins_->FirstClip(skin.SkinIndex))
                look.Set(skins_->LookOf(skin.SkinIndex, clip->MinMeshIndex));
        });
        // One pass is enough, and Required holds it back until there is a template to work on.
        Enabled = false;
    }
};

SYSTEM(InitGPUSkinSystem).In<MainThreadEventGroup>().After<LoadHybridSkinSystem>();
SYSTEM(LoadGPUSkinSystem).In<EarlyEventGroup>().After<LoadPermamentGPUSkinSystem>();
SYSTEM(LoadPermamentGPUSkinSystem).In<EarlyEventGroup>();
SYSTEM(UpdateGPUSkinSystem).In<PreEarlyJobGroup>();
SYSTEM(UpdatePermamentGPUSkinSystem).In<LateEventGroup>();
SYSTEM(UnloadGPUSkinSystem).In<LateEventGroup>().After<UpdatePermamentGPUSkinSystem>();

}  // namespace city
