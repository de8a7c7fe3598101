// How a talk goes on and ends. PedestrianInitUtils begins one.
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/crowd/Components.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/pedestrians/StateExtensions.h"
#include "engine/base/Random.h"

namespace city {

struct DisableTalkStateSystem;

struct DisableScaryStateSystem;

namespace {

// With its time, or when anything else has taken over, such as a fright.
bool IsOver(const TalkComponent& talk, const StateComponent& state, const NextStateComponent& next, double now) {
    const bool hasTime = talk.StopTalkingTime == 0 || now <= talk.StopTalkingTime;
    return !hasTime || !StateExtensions::HasActionState(state, next, ActionState::Talking, /*checkAnyAdditiveFlag=*/true);
}

}  // namespace

// One gesture after the other. Whoever steps aside for a player walks instead.
struct SwitchTalkingKeySystem : System {
    Query<TalkComponent, AnimationStateComponent, const PaceComponent, Touch<UpdateCustomAnimationTag>,
          Off<UpdateCustomAnimationTag>, Absent<PedestrianInteractTempInfo>>
        talkers_{Required};

    void OnUpdate() override {
        using enum AnimationState;
        constexpr AnimationState Gestures[] = {Talking1, Talking2, Talking3};
        constexpr float Shortest = 3, Longest = 5;
        talkers_.Parallel([&, now = Time().Elapsed](Entity person, TalkComponent& talk, AnimationStateComponent& animation,
                                                    const PaceComponent& pace, Touch<UpdateCustomAnimationTag> asked) {
            if (pace.Step != Default) {
                talk.SwitchTalkingTime = now;
                if (animation.AnimationState == pace.Step) return;
                animation.NewAnimationState = pace.Step;
                return asked.Switch(true);
            }
            if (talk.SwitchTalkingTime > now) return;
            RandomGenerator random = GetRandomGen(static_cast<float>(now), person.Index);
            animation.NewAnimationState = Gestures[random.NextInt(0, std::size(Gestures))];
            talk.SwitchTalkingTime = now + static_cast<double>(random.NextFloat(Shortest, Longest));
            asked.Switch(true);
        });
    }
};
SYSTEM(SwitchTalkingKeySystem).In<MainThreadEventGroup>().After<DisableTalkStateSystem>();

struct StopTalkStateSystem : BeginSimulationSystemBase {
    Query<const TalkComponent, const StateComponent, NextStateComponent, Absent<PedestrianInteractTempInfo>> talkers_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        talkers_.Each([&](Entity person, const TalkComponent& talk, const StateComponent& state, NextStateComponent& next) {
            if (!IsOver(talk, state, next, Time().Elapsed)) return;
            PedestrianInitUtils::DisableTalkState(commands, person, state, next);
            commands.Switch<MovementStateChangedEventTag>(person, true);
        });
    }
};
SYSTEM(StopTalkStateSystem).In<MainThreadEventGroup>().After<DisableScaryStateSystem>();

// From then on the spawner counts them.
struct DisableTalkStateSystem : BeginSimulationSystemBase {
    Query<On<TalkAreaComponent>, Absent<TalkComponent>> walkers_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        walkers_.Each([&](Entity person) { commands.Remove<TalkAreaComponent>(person); });
    }
};
SYSTEM(DisableTalkStateSystem).In<MainThreadEventGroup>().After<StopTalkStateSystem>();

}  // namespace city
