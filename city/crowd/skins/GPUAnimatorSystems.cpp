// What a pedestrian does becomes a request to the crowd skin. Both systems wait while one is pending or a walk through the
// graph runs, so who gets up and walks off is first seen getting up.
#include "city/core/Groups.h"
#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/graph/AnimatorGraph.h"
#include "city/crowd/states/HeldAnimation.h"

namespace city {

// Declared for its name alone, which the order at the end needs.
struct UnloadGPUSkinSystem;

// Turns a change of movement into a request for a clip. Who has a custom state, a pending request
// or a running walk is left out with the event still on, so the change is not lost but handled
// once that is over.
struct GPUAnimatorSystem : System {
    Query<const StateComponent, const PedestrianCommonSettings, AnimationStateComponent, SkinUpdateComponent,
          Touch<UpdateSkinTag>, Touch<MovementStateChangedEventTag>, Maybe<const PaceComponent>, Maybe<const ScaryRunningTag>,
          On<MovementStateChangedEventTag, HasSkinTag, GPUSkinTag>, Off<UpdateSkinTag>, NotOn<CustomAnimatorStateTag>,
          NotOn<HasAnimTransitionTag>>
        changed_{Required};
    Setting<AnimationBlobReference> skins_;
    Setting<AnimationDataBlobReference> tables_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        changed_.Parallel([&](const StateComponent& state, const PedestrianCommonSettings& person,
                              AnimationStateComponent& animation, SkinUpdateComponent& request, Touch<UpdateSkinTag> pending,
                              Touch<MovementStateChangedEventTag> event, const PaceComponent* pace,
                              const ScaryRunningTag* isFrightened) {
            // Goes off even if no clip is found below. The old clip then plays on, and the lookup
            // is not repeated each frame.
            event.Switch(false);
            const AnimationState wanted = ShownMovement(*tables_, state, pace, isFrightened);
            const int32_t hash = tables_->GetGPUAnimationData(wanted);
            if (!skins_->FindClip(person.SkinIndex, hash)) return;
            // This only asks. The clip changes when one of the UpdateSkinSystemBase systems
            // applies the request.
            AnimEntitiesUtils::UpdateAnimation(request, pending, hash);
            // From Idle to Cowering, AnimationState becomes Cowering and PreviousAnimationState
            // becomes Idle.
            animation.PreviousAnimationState = std::exchange(animation.AnimationState, wanted);
            animation.StartTime = now;
        });
    }
};

struct GPUAnimatorCustomStateSystem : System {
    // The triggers of two layers of the graph.
    static constexpr int32_t StartSitAnimHash = -1880722739, SitoutAnimHash = 218910086;

    // HasSkinTag is optional here, because a custom state has to begin on time even if no skin
    // shows it.
    Query<const SkinAnimatorData, AnimationStateComponent, AnimationTransitionData, SkinUpdateComponent, Touch<UpdateSkinTag>,
          Touch<HasAnimTransitionTag>, Touch<UpdateCustomAnimationTag>, Maybe<const HasSkinTag>,
          On<UpdateCustomAnimationTag, GPUSkinTag>, Off<UpdateSkinTag>, Off<HasAnimTransitionTag>>
        updateQuery_{Required};
    Setting<AnimationDataBlobReference> tables_;
    MaybeSetting<CrowdTransitionsReference> transitions_;

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        updateQuery_.Each([&](const SkinAnimatorData& skin, AnimationStateComponent& animation, AnimationTransitionData& walk,
                              SkinUpdateComponent& request, Touch<UpdateSkinTag> pending, Touch<HasAnimTransitionTag> isWalking,
                              Touch<UpdateCustomAnimationTag> asked, const HasSkinTag* hasSkin) {
            // Must be read before EnterNewState, which resets it to 0.
            const float startTime = animation.NewStartPlaybacktime;
            asked.Switch(false);
            EnterNewState(animation, now);
            if (!hasSkin) return;  // the next one begins with it

            const AnimationState state = animation.AnimationState;
            // What the skin plays may differ from the state just entered. A hash that is not in
            // the table gives Default.
            const AnimationState shown = tables_->GetAnimationState(skin.CurrentAnimationHash);
            // Without a graph StandToSit and SitToStand come to the second branch, where
            // IsRequested turns them down, so the skin keeps its clip.
            if (const std::optional<int32_t> trigger = TriggerFor(state, shown); trigger && transitions_)
                AnimEntitiesUtils::StartAnimationTransition(*transitions_, walk, isWalking, *trigger, startTime);
            else if (const int32_t hash = tables_->GetGPUAnimationData(state); hash != 0 && IsRequested(state, shown))
                AnimEntitiesUtils::UpdateAnimation(request, pending, hash);
        });
    }

    // Who never sat does not get up.
    static std::optional<int32_t> TriggerFor(AnimationState state, AnimationState shown) {
        using enum AnimationState;
        if (state == StandToSit) return StartSitAnimHash;
        // SitToStand counts as well: a skin that appeared halfway through getting up was given
        // that clip by Show, and the walk still has to start.
        if (state == SitToStand && (shown == SittingIdle || shown == SitToStand)) return SitoutAnimHash;
        return std::nullopt;
    }
    static bool IsRequested(AnimationState state, AnimationState shown) {
        // SittingIdle over SittingIdle is turned down, since it would start the clip again. Idle
        // over Idle is let through.
        return !PlaysOnce(state) && !(state == AnimationState::SittingIdle && shown == state);
    }
};

// The custom system goes first, so that a request or walk it has just started keeps this one away
// in the same frame.
SYSTEM(GPUAnimatorSystem).In<LateEventGroup>().After<GPUAnimatorCustomStateSystem>();
// By then whoever went out of view has HasSkinTag off, so no request is made for a skin that is
// hidden.
SYSTEM(GPUAnimatorCustomStateSystem).In<LateEventGroup>().After<UnloadGPUSkinSystem>();

}  // namespace city
