/*
 * Picks a mesh instance for a clip, ends what a pedestrian is playing, and puts on a skin that
 * fits the present moment. Show ties this together: it finds the held state, settles one that has
 * run out, calls StopPlaying if there is a clip for it, and then writes look, hash and times.
 * TakeInstance raises a count in a shared buffer, so a taken instance has to be given back.
 */
#include "city/crowd/skins/LoadGPUSkinUtils.h"

namespace city::LoadGPUSkinUtils {

Instance TakeInstance(const ClipBlobData& clip, Elements<TakenInstanceElement> instances, RandomGenerator random) {
    if (!clip.IsUniqueSkin()) return {clip.MinMeshIndex};
    const int any = random.NextInt(clip.MinMeshIndex, clip.MaxMeshIndex);
    if (clip.AllowDuplicate) return {any};
    // MaxMeshIndex is one past the last. With a range of 4 to 7 and 4 and 5 held, this gives 6.
    // With 6 held too, the random index gets a second holder.
    int index = clip.MinMeshIndex;
    while (index < clip.MaxMeshIndex && instances[index].Holders > 0) ++index;
    if (index == clip.MaxMeshIndex) index = any;
    ++instances[index].Holders;
    return {index, /*IsTaken=*/true};
}

void StopPlaying(EntityManager& entities, Entity pedestrian) {
    if (entities.IsOn<HasAnimTransitionTag>(pedestrian)) {
        entities.Switch<HasAnimTransitionTag>(pedestrian, false);
        entities.Set(pedestrian, AnimationTransitionData());
    }
    if (entities.IsOn<UpdateSkinTag>(pedestrian)) {
        entities.Switch<UpdateSkinTag>(pedestrian, false);
        entities.Set(pedestrian, SkinUpdateComponent());
    }
}

HeldAnimation Show(EntityManager& entities, Entity pedestrian, const AnimationBlob& skins, const AnimationDataBlob* tables,
                   float now) {
    SkinAnimatorData& skin = entities.Edit<SkinAnimatorData>(pedestrian);
    const auto clipOf = [&](const HeldAnimation& held) {
        return tables ? skins.FindClip(skin.SkinIndex, tables->GetGPUAnimationData(held.State)) : nullptr;
    };
    HeldAnimation held = tables ? HeldBy(entities, pedestrian, *tables, now) : HeldAnimation();
    const ClipBlobData* clip = clipOf(held);
    if (PlaysOnce(held.State)) {
        // Without a clip the length is 0, so the state counts as finished. Settle may return
        // another state, which needs its own clip.
        held = Settle(entities.Edit<AnimationStateComponent>(pedestrian), held, clip ? clip->ClipLength : 0);
        clip = clipOf(held);
    }
    const bool hasOwnTime = clip && PlaysOnce(held.State);
    // With only the first clip to fall back on, a pending request is kept, as it may still bring
    // the right one.
    if (clip) StopPlaying(entities, pedestrian);
    else clip = skins.FirstClip(skin.SkinIndex);

    entities.Switch<GPUSkinTag>(pedestrian, true);
    entities.Switch<MeshReference>(pedestrian, true);
    entities.Set(pedestrian, clip ? skins.LookOf(skin.SkinIndex, clip->MinMeshIndex) : MeshReference());
    skin.CurrentAnimationHash = clip ? clip->AnimationHash : 0;
    skin.StartAnimationTime = now;
    if (auto* playback = entities.TryEdit<ShaderPlaybackTime>(pedestrian)) playback->Value = hasOwnTime ? held.Seconds : -1;
    if (auto* target = entities.TryEdit<ShaderTargetFrameStepInvData>(pedestrian)) target->Value = -1;
    return held;
}

}  // namespace city::LoadGPUSkinUtils
