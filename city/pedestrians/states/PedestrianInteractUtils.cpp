/*
 * Takes pedestrians out of their own walking and animation, so that game code can steer them, and
 * later gives them back. Activate writes down in PedestrianInteractTempInfo what it really
 * changed, and Deactivate undoes that much, so a tag that was there before survives. The component
 * also marks who is taken over, which makes a second Activate or a stray Deactivate do nothing
 * once the first has been played. Changes are only recorded in the command buffer; the overloads
 * without one use the default world and play them at once.
 */
#include "city/pedestrians/PedestrianInteractUtils.h"

#include "city/core/CopyTransform.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/crowd/AnimatorStateExtension.h"
#include "city/pedestrians/Components.h"

namespace city {

namespace {

// Both give whether it was a change.
template <typename Tag>
bool Add(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian) {
    // Asks the entities, which know nothing of commands recorded but not yet played. A pedestrian
    // should therefore be handled once per buffer.
    if (entities.Has<Tag>(pedestrian)) return false;
    commands.Add<Tag>(pedestrian);
    return true;
}
template <typename Tag>
bool SwitchOff(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian) {
    if (!entities.IsOn<Tag>(pedestrian)) return false;
    commands.Switch<Tag>(pedestrian, false);
    return true;
}

AnimationState CustomStateOf(const EntityManager& entities, Entity pedestrian) {
    // Default stands for having no custom animation, and Deactivate reads it that way.
    if (!entities.IsOn<CustomAnimatorStateTag>(pedestrian)) return AnimationState::Default;
    const auto& animation = entities.Get<const AnimationStateComponent>(pedestrian);
    // A state that was requested but not yet taken over is the one to come back to, so it goes
    // before the current one.
    return animation.NewAnimationState != AnimationState::Default ? animation.NewAnimationState : animation.AnimationState;
}

// Game code may have played other clips meanwhile. One that plays only once is over.
AnimationState StateToResume(AnimationState state) {
    return state == AnimationState::StandToSit   ? AnimationState::SittingIdle
           : state == AnimationState::SitToStand ? AnimationState::Idle
                                                 : state;
}

using Operation = bool(CommandBuffer&, const EntityManager&, Entity);

// The parameter type picks the overloads with three parameters, so the short ones below do not end
// up calling themselves.
bool AtOnce(Operation& operation, std::span<const Entity> pedestrians) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    CommandBuffer commands(entities);
    bool any = false;
    // Unlike ||, this does not stop at the first success: the operation runs for each pedestrian.
    for (const Entity pedestrian : pedestrians) any |= operation(commands, entities, pedestrian);
    commands.Play();
    return any;
}

}  // namespace

bool PedestrianInteractUtils::Activate(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian) {
    if (!entities.Has<HasTargetTag>(pedestrian) || entities.Has<PedestrianInteractTempInfo>(pedestrian)) return false;
    // Each initialiser records its command and keeps whether it was needed. The custom state is
    // read from the entities, so it is still the one from before the Idle recorded below.
    PedestrianInteractTempInfo info{
        .AddedCustomMovement = Add<CustomMovementTag>(commands, entities, pedestrian),
        .AddedCustomLocomotion = Add<CustomLocomotionTag>(commands, entities, pedestrian),
        .AddedDisableUnloadSkin = Add<DisableUnloadSkinTag>(commands, entities, pedestrian),
        .DisabledHasTarget = SwitchOff<HasTargetTag>(commands, entities, pedestrian),
        .DisabledPreventHybridSkin = SwitchOff<PreventHybridSkinTagTag>(commands, entities, pedestrian),
        .CustomState = CustomStateOf(entities, pedestrian)};
    // Whoever sits or talks goes on with that. Others would walk on the spot, also who was stepping aside in a talk.
    const auto* pace = entities.TryGet<const PaceComponent>(pedestrian);
    if (info.CustomState == AnimationState::Default || (pace && pace->Step != AnimationState::Default))
        AnimatorStateExtension::AddCustomAnimatorState(commands, pedestrian, AnimationState::Idle);
    // Turns the copying round: the entity now follows its scene object, so whoever moves the
    // object moves the pedestrian.
    if (entities.Has<CopyTransformToSceneObject>(pedestrian)) {
        commands.Switch<CopyTransformToSceneObject>(pedestrian, false);
        info.AddedCopyFromSceneObject = Add<CopyTransformFromSceneObject>(commands, entities, pedestrian);
    }
    // Added last, when its fields are complete. While it is there, LetThroughSystem leaves the
    // pedestrian alone too.
    commands.Add(pedestrian, info);
    return true;
}

bool PedestrianInteractUtils::Deactivate(CommandBuffer& commands, const EntityManager& entities, Entity pedestrian) {
    // Points into the entity's own data. It can be read to the end because the removal below is
    // only recorded.
    const auto* info = entities.TryGet<const PedestrianInteractTempInfo>(pedestrian);
    if (!info) return false;
    if (info->AddedCustomMovement) commands.Remove<CustomMovementTag>(pedestrian);
    if (info->AddedCustomLocomotion) commands.Remove<CustomLocomotionTag>(pedestrian);
    if (info->AddedDisableUnloadSkin) commands.Remove<DisableUnloadSkinTag>(pedestrian);
    if (info->AddedCopyFromSceneObject) commands.Remove<CopyTransformFromSceneObject>(pedestrian);
    if (info->DisabledHasTarget) commands.Switch<HasTargetTag>(pedestrian, true);
    if (info->DisabledPreventHybridSkin) commands.Switch<PreventHybridSkinTagTag>(pedestrian, true);
    // Needs no note of its own, as Activate switches this off wherever it exists.
    if (entities.Has<CopyTransformToSceneObject>(pedestrian)) commands.Switch<CopyTransformToSceneObject>(pedestrian, true);

    if (info->CustomState == AnimationState::Default) AnimatorStateExtension::RemoveCustomAnimator(commands, pedestrian);
    else AnimatorStateExtension::AddCustomAnimatorState(commands, pedestrian, StateToResume(info->CustomState));
    // The event that PedestrianStateSystem raises for a new movement state, raised here without
    // one, since the animation has changed hands.
    commands.Switch<MovementStateChangedEventTag>(pedestrian, true);
    commands.Remove<PedestrianInteractTempInfo>(pedestrian);
    return true;
}

bool PedestrianInteractUtils::Activate(Entity pedestrian) { return AtOnce(Activate, {&pedestrian, 1}); }
bool PedestrianInteractUtils::Deactivate(Entity pedestrian) { return AtOnce(Deactivate, {&pedestrian, 1}); }
void PedestrianInteractUtils::Activate(std::span<const Entity> pedestrians) { AtOnce(Activate, pedestrians); }
void PedestrianInteractUtils::Deactivate(std::span<const Entity> pedestrians) { AtOnce(Deactivate, pedestrians); }

}  // namespace city
