/*
 * Walks crowd entities through a graph of animation states, one clip after another, with an
 * optional fade between two. Each frame the job visits walkers whose crowd skin is on and who have
 * no skin request pending. For each state it requests the clip, waits until the skin reports that
 * hash, sets up the fade once, and then advances the playback time. At the clip's end it steps to
 * the next state, until the path runs out and HasAnimTransitionTag goes off.
 */
#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/graph/AnimatorGraph.h"

namespace city {

struct CrowdTransitionProviderSystem;

namespace {

// One entity on its walk through the graph.
struct Walker {
    AnimationTransitionData& Walk;
    const SkinAnimatorData& Skin;
    SkinUpdateComponent& Request;
    ShaderPlaybackTime& Playback;
    ShaderTransitionTime& FadeLength;
    ShaderTargetPlaybackTime& TargetPlayback;
    ShaderTargetFrameStepInvData& TargetStep;
    ShaderTargetFrameOffsetData& TargetOffset;
    Touch<UpdateSkinTag> HasRequest;
    Touch<HasAnimTransitionTag> IsWalking;
};

// A walk changes no mesh itself. It asks for the clip of its state, and moves the time on once that is shown.
class AnimTransitionJob {
public:
    AnimTransitionJob(const EntityManager& graph, const AnimationBlob& skins, const FrameTime& time)
        : graph_(graph), skins_(skins), now_(static_cast<float>(time.Elapsed)), delta_(time.Delta) {}

    void Execute(const Walker& walker) const {
        const auto* state = graph_.TryGet<AnimNodeEntityData>(walker.Walk.CurrentAnimationState);
        if (!state) return End(walker);
        const ClipBlobData* clip = skins_.FindClip(walker.Skin.SkinIndex, state->AnimHash);
        // A state whose clip this skin lacks is passed over instead of blocking the walk.
        if (!clip) return Leave(walker);
        if (walker.Skin.CurrentAnimationHash != state->AnimHash) return Request(walker, *state);

        if (!std::exchange(walker.Walk.IsInitialized, true)) SetUp(walker, *clip);
        walker.Playback.Value = std::min(walker.Playback.Value + delta_ * walker.Walk.Speed, clip->ClipLength);
        // The comparison can be exact because std::min returns ClipLength itself once the time
        // gets there: 1.99 + 0.02 in a clip of 2 gives 2, not 2.01.
        if (walker.Playback.Value == clip->ClipLength) Leave(walker);
    }

private:
    static void End(const Walker& walker) {
        walker.Walk.CurrentAnimationState = {};
        walker.IsWalking.Switch(false);
    }

    void SetNextState(AnimationTransitionData& walk) const {
        // Only the first connection is followed. Without one, both entities become null and the
        // path ends after this state.
        const std::span<const AnimConnectedNode> ways = graph_.TryGet<AnimConnectedNode>(walk.CurrentAnimationState);
        walk.NextAnimationState = ways.empty() ? Entity() : ways.front().NextState;
        walk.CurrentTransitionState = ways.empty() ? Entity() : ways.front().TransitionState;
    }

    void Request(const Walker& walker, const AnimNodeEntityData& state) const {
        if (!skins_.FindClip(walker.Skin.SkinIndex, state.AnimHash)) return;
        AnimEntitiesUtils::UpdateAnimation(walker.Request, walker.HasRequest, state.AnimHash, state.UniqueAnimation);
        walker.Request.Timestamp = now_;
        walker.Playback.Value = walker.Walk.StartTime;
        walker.TargetStep.Value = -1;
    }

    void SetUp(const Walker& walker, const ClipBlobData& clip) const {
        AnimationTransitionData& walk = walker.Walk;
        SetNextState(walk);
        walk.Speed = 1;
        walker.Playback.Value = walk.StartTime;
        walker.TargetStep.Value = -1;

        const auto* fade = graph_.TryGet<TransitionNodeEntityData>(walk.CurrentTransitionState);
        const auto* next = graph_.TryGet<AnimNodeEntityData>(walk.NextAnimationState);
        // A fade needs the transition node, the next state and a clip for that state in this skin.
        // If one is missing, TargetStep stays at -1.
        const ClipBlobData* target = fade && next ? skins_.FindClip(walker.Skin.SkinIndex, next->AnimHash) : nullptr;
        if (!target) return;
        // With a clip of 2, a StartTime of 0.5, a delta of 0.02 and now at 10, the end is 11.48,
        // since Execute adds the delta right after SetUp.
        const float end = now_ + std::max(clip.ClipLength - walk.StartTime - delta_, 0.0f);  // this frame counts already
        const bool joinsAll = fade->AnimationTransitionType == AnimationTransitionType::ToGlobalTimeSync;
        walker.TargetStep.Value = target->FrameStepInv();
        walker.TargetOffset.Value = target->FrameOffset;
        walker.FadeLength.Value = fade->TransitionDuration;
        walker.TargetPlayback.Value = joinsAll ? target->SharedTime(end) : 0;
    }

    // The last state, unless it is unique, needs no walk: it plays by the clock of all.
    void Leave(const Walker& walker) const {
        AnimationTransitionData& walk = walker.Walk;
        // Leave can come before SetUp has run for this state, as when its clip is missing, so the
        // next state is read afresh.
        SetNextState(walk);
        walk.IsInitialized = false;
        walk.CurrentAnimationState = walk.NextAnimationState;
        const auto* state = graph_.TryGet<AnimNodeEntityData>(walk.CurrentAnimationState);
        if (!state) return End(walker);
        SetNextState(walk);
        walk.LastAnimHash = state->AnimHash;
        Request(walker, *state);
        // A unique last state walks on to the end of its clip, where the next Leave finds no state
        // and ends the walk.
        if (!state->UniqueAnimation && !walk.HasNextState()) End(walker);
    }

    const EntityManager& graph_;
    const AnimationBlob& skins_;
    float now_, delta_;
};

}  // namespace

struct CrowdAnimatorTransitionSystem : System {
    // Off<UpdateSkinTag> holds a walker still while its request is pending, so neither its time
    // nor the request changes meanwhile.
    Query<AnimationTransitionData, const SkinAnimatorData, SkinUpdateComponent, ShaderPlaybackTime, ShaderTransitionTime,
          ShaderTargetPlaybackTime, ShaderTargetFrameStepInvData, ShaderTargetFrameOffsetData, Touch<UpdateSkinTag>,
          Touch<HasAnimTransitionTag>, On<GPUSkinTag, HasAnimTransitionTag>, Off<UpdateSkinTag>>
        walkers_{Required};
    Setting<AnimationBlobReference> skins_;

    void OnUpdate() override {
        const AnimTransitionJob job(Entities(), *skins_, Time());
        // The query's data terms fill Walker by position, so both lists must keep the same order.
        walkers_.Parallel([&](AnimationTransitionData& walk, auto&&... rest) { job.Execute({walk, rest...}); });
    }
};
SYSTEM(CrowdAnimatorTransitionSystem).In<InitializationPhase>().After<CrowdTransitionProviderSystem>();

}  // namespace city
