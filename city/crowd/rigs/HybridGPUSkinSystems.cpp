// Pedestrians who have both kinds of skin, and show one at a time.
#include "city/core/Groups.h"
#include "city/crowd/rigs/HybridSkinSystems.h"
#include "city/crowd/skins/LoadGPUSkinUtils.h"
#include "engine/animation/Animator.h"

namespace city {

struct InitGPUSkinSystem;
struct LoadGPUSkinSystem;
struct LoadHybridGPUSkinSystem;
struct UnloadHybridSkinSystem;

// Finishes the switches begun in earlier frames, then begins new ones. The last two loops run over
// snapshots because BeginSwitch adds components, SceneObjectLink among them, which takes the
// pedestrian out of the query being walked.
void LoadHybridGPUSkinSystem::OnUpdate() {
    constexpr float SwitchTime = 0.1f;
    switching_.Each([&](HybridGPUSkinData& change, PedestrianCommonSettings& person, const PedestrianAnimatorLink& link,
                        Touch<HybridLegacySkinTag> hasRig) {
        // A switch begun at 5.0 is still left alone at 5.05 and is finished in the first frame
        // after 5.1.
        if (!(Now() - change.InitTime > SwitchTime)) return;
        if (link.Animator) link.Animator->restsUnseen = true;
        // Restarts the wait of LoadSkinFrequency that Unload checks, so the new rig is not handed
        // back at once.
        person.LoadSkinTimestamp = Now();
        change.InitTime = 0;
        // This takes the pedestrian out of switching_, so the step runs once, and makes it visible
        // to the systems that unload rigs.
        hasRig.Switch(true);
    });
    for (const Entity pedestrian : seen_.Snapshot()) BeginSwitch(pedestrian);
    for (const Entity pedestrian : requested_.Snapshot()) BeginSwitch(pedestrian);
}

// Nothing of the crowd skin is touched until a rig is in hand. While MayLoad refuses or TakeRig
// fails, the pedestrian keeps the look it has and is tried again in a later frame.
void LoadHybridGPUSkinSystem::BeginSwitch(Entity pedestrian) {
    Animator* animator = MayLoad(pedestrian) ? TakeRig(pedestrian) : nullptr;
    Entities().Edit<HybridGPUSkinData>(pedestrian).InitTime = animator ? Now() : 0;
    if (!animator) return;
    animator->restsUnseen = false;
    // When the crowd clip can be carried over, no movement event is raised, because
    // LegacyAnimatorSystem would answer it by playing the movement state anew and resetting
    // StartTime.
    if (!PlayCrowdClip(pedestrian, *animator)) {
        PlayHeldState(pedestrian, *animator);
        Entities().Switch<MovementStateChangedEventTag>(pedestrian, true);
    }
    // The crowd skin goes off last: PlayCrowdClip reads its pending request and playback time, and
    // gives up if MeshReference is already off.
    LoadGPUSkinUtils::StopPlaying(Entities(), pedestrian);
    Entities().Switch<GPUSkinTag>(pedestrian, false);
    Entities().Switch<MeshReference>(pedestrian, false);
}

// The clip that the crowd skin would show in this frame. False when there is none, or no state stands for it.
bool LoadHybridGPUSkinSystem::PlayCrowdClip(Entity pedestrian, Animator& animator) const {
    EntityManager& entities = Entities();
    if (!entities.IsOn<MeshReference>(pedestrian)) return false;
    const SkinAnimatorData& skin = entities.Get<SkinAnimatorData>(pedestrian);
    const SkinUpdateComponent& request = entities.Get<SkinUpdateComponent>(pedestrian);
    const bool isPending = entities.IsOn<UpdateSkinTag>(pedestrian);
    // A pending request counts as shown already, since the crowd skin would have turned to it in
    // this frame.
    const int32_t hash = isPending ? request.NewAnimationHash : skin.CurrentAnimationHash;
    AnimationStateComponent& animation = entities.Edit<AnimationStateComponent>(pedestrian);
    // Several states may share a clip.
    const bool showsOwnState = tables_->GetGPUAnimationData(animation.AnimationState) == hash;
    // The pedestrian's own state is kept if it maps to this clip. The lookup by hash knows nothing
    // of the pedestrian and could name another state with the same clip.
    const AnimationState state = showsOwnState ? animation.AnimationState : tables_->GetAnimationState(hash);
    if (hash == 0 || state == AnimationState::Default) return false;

    const ClipBlobData clip = skins_->GetClipData(skin.SkinIndex, hash);
    // A negative time means that the clip follows the shared clock. A pending request that is not
    // unique is treated so too, whatever ShaderPlaybackTime still holds.
    const float ownTime = isPending && !request.UniqueAnimation ? -1 : entities.Get<ShaderPlaybackTime>(pedestrian).Value;
    const float time = ownTime >= 0 ? ownTime : Now() + clip.Phase;
    // The animator has yet to advance in this frame.
    tables_->PlayAnimation(animator, state, std::max(time - Time().Delta, 0.0f), clip.ClipLength);
    animation.AnimationState = state;
    // Dated back to when the clip began: at 20 seconds with an own time of 0.5 this is 19.5. On
    // the shared clock it is simply now.
    animation.StartTime = Now() - std::max(ownTime, 0.0f);
    return true;
}

namespace {

// From the rig back to the crowd skin. The rig stays while it plays a state for which there is no clip.
template <typename... Terms>
struct HybridGPUUnloadSystemBase : System {
    Query<On<HybridLegacySkinTag, SceneObjectLink, SkinAnimatorData, StateComponent, SkinUpdateComponent,
             PedestrianCommonSettings, AnimationStateComponent>,
          Off<GPUSkinTag>, Absent<PedestrianInteractTempInfo>, Terms...>
        updateQuery_{Required};
    Setting<AnimationBlobReference> skins_;
    Setting<AnimationDataBlobReference> tables_;

    void OnUpdate() override {
        for (const Entity pedestrian : updateQuery_.Snapshot())
            Unload(Entities(), pedestrian, static_cast<float>(Time().Elapsed));
    }

    void Unload(EntityManager& entities, Entity pedestrian, float now) const {
        float& lastSwitch = entities.Edit<PedestrianCommonSettings>(pedestrian).LoadSkinTimestamp;
        // The time is stamped before the clip is checked, so a pedestrian whose state has no clip
        // also waits LoadSkinFrequency until its next try. The reference is not used after
        // ReturnRig, which adds and removes components.
        if (now - lastSwitch < LoadSkinFrequency) return;
        lastSwitch = now;
        if (!tables_->gpuAnimationData.Contains(HeldBy(entities, pedestrian, *tables_, now).State)) return;

        ReturnRig(entities, pedestrian);
        entities.Switch<HybridLegacySkinTag>(pedestrian, false);
        const HeldAnimation held = LoadGPUSkinUtils::Show(entities, pedestrian, *skins_, tables_.Get(), now);
        // A custom state is handed on as a new request together with the seconds already played,
        // so it continues where the rig left it. Other pedestrians get their movement worked out
        // again.
        if (entities.IsOn<CustomAnimatorStateTag>(pedestrian)) {
            AnimationStateComponent& animation = entities.Edit<AnimationStateComponent>(pedestrian);
            animation.NewAnimationState = held.State;
            animation.NewStartPlaybacktime = held.Seconds;
            entities.Switch<UpdateCustomAnimationTag>(pedestrian, true);
        } else {
            entities.Switch<MovementStateChangedEventTag>(pedestrian, true);
        }
    }
};

// Whoever got no rig starts with the crowd skin.
template <typename... Terms>
using FirstCrowdSkinSystemBase =
    LoadGPUSkinUtils::LoadSkinSystemBase<Present<GPUSkinTag>, Present<MeshReference>, Off<HybridLegacySkinTag>,
                                         Absent<SceneObjectLink>, Terms...>;

}  // namespace

// Takes back rigs that are out of view but still in permitted range or marked by
// PreInitInCameraTag. Pedestrians that carry PreventHybridSkinTagTag, on or off, are left to the
// system below.
struct UnloadHybridGPUSkinSystem : HybridGPUUnloadSystemBase<Absent<PreventHybridSkinTagTag>, Off<InViewOfCameraTag>,
                                                             Any<InPermittedRangeTag, PreInitInCameraTag>> {};

// It is off. Whoever wants the rigs back that were taken on request switches it on.
struct UnloadOnRequestHybridGPUSkinSystem : HybridGPUUnloadSystemBase<Off<PreventHybridSkinTagTag>> {
    void OnCreate() override { Enabled = false; }
};

// For those who took a rig before they ever had a crowd skin.
struct LoadInitialHybridGPUSkinSystem
    : LoadGPUSkinUtils::LoadSkinSystemBase<Present<GPUSkinTag>, Present<MeshReference>, On<HybridLegacySkinTag>> {
    void OnCreate() override { ForceDisableUpdate = true; }
};
// This system and the next differ only in whether PreventHybridSkinTagTag exists on the
// pedestrian, so between them they cover both cases without overlap.
struct LoadInitialHybridGPUSkinSystem2 : FirstCrowdSkinSystemBase<Absent<PreventHybridSkinTagTag>> {};
struct LoadInitialHybridGPUSkinSystem3 : FirstCrowdSkinSystemBase<Present<PreventHybridSkinTagTag>> {};

SYSTEM(LoadHybridGPUSkinSystem).In<MainThreadEventGroup>().After<InitGPUSkinSystem>();
SYSTEM(UnloadHybridGPUSkinSystem).In<MainThreadEventGroup>().After<LoadHybridGPUSkinSystem>();
SYSTEM(UnloadOnRequestHybridGPUSkinSystem).In<MainThreadEventGroup>().After<UnloadHybridSkinSystem>();
SYSTEM(LoadInitialHybridGPUSkinSystem).In<EarlyEventGroup>().After<LoadGPUSkinSystem>();
SYSTEM(LoadInitialHybridGPUSkinSystem2).In<EarlyEventGroup>().After<LoadInitialHybridGPUSkinSystem>();
SYSTEM(LoadInitialHybridGPUSkinSystem3).In<EarlyEventGroup>().After<LoadInitialHybridGPUSkinSystem2>();

}  // namespace city
