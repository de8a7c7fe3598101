/*
 * Turns an authored preset into tables keyed by state and answers from them, for classic rigs and
 * crowd skins alike. Bake hashes the names and resolves the Guids once, so that lookups at run
 * time work with integers. For crowd skins the way leads from a movement to a state and on to a
 * clip hash, or back from the hash to the state. For classic rigs a row's parameters are written
 * to the Animator. A missing row is no error: lookups give Default or 0, and the animator calls
 * give false.
 */
#include "city/crowd/AnimationTables.h"

#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

RECORD(LegacyAnimationData) {
    using T = LegacyAnimationData;
    field("StateName", &T::StateName).Help("Of the controller. A rig that appears begins in it");
    field("StateLayer", &T::StateLayer).Range(0, 31);
    // A state can set two parameters on entry. SetParam passes over a type that is not Bool, Float
    // or Int, so a state that needs fewer leaves the type at None.
    field("ParamType1", &T::ParamType1);
    field("ParamName1", &T::ParamName1);
    field("Value1", &T::Value1).Range(-1e6, 1e6);
    field("ParamType2", &T::ParamType2);
    field("ParamName2", &T::ParamName2);
    field("Value2", &T::Value2).Range(-1e6, 1e6);
    field("ExitParamType", &T::ExitParamType).Help("Set when the custom state ends that came after this one");
    field("ExitParamName", &T::ExitParamName);
    field("ExitValue", &T::ExitValue).Range(-1e6, 1e6);
}
RECORD(GPUAnimationData) { field("AnimationGUID", &GPUAnimationData::AnimationGUID); }
ASSET(AnimatorDataPreset) {
    field("legacyAnimationData", &AnimatorDataPreset::legacyAnimationData).Help("For classic rigs");
    field("pureAnimationData", &AnimatorDataPreset::pureAnimationData).Help("For crowd skins");
    field("movementAnimationBinding", &AnimatorDataPreset::movementAnimationBinding);
}
COMPONENT(PedestrianAnimationStateAuthoring) {
    field("animationCollectionContainer", &PedestrianAnimationStateAuthoring::animationCollectionContainer);
    field("pedestrianAnimatorDataPreset", &PedestrianAnimationStateAuthoring::pedestrianAnimatorDataPreset);
}

namespace {

// The types are kept beside the hashes, because SetParam chooses the setter by them.
LegacyAnimationDataComponent Hashed(const LegacyAnimationData& row) {
    return {.StateLayer = row.StateLayer,
            .StateNameHash = AnimationHash(row.StateName),
            .Param1 = {row.ParamType1, AnimationHash(row.ParamName1), row.Value1},
            .Param2 = {row.ParamType2, AnimationHash(row.ParamName2), row.Value2},
            .ExitParam = {row.ExitParamType, AnimationHash(row.ExitParamName), row.ExitValue}};
}

void SetParam(Animator& animator, const AnimatorParam& param) {
    // Only exactly 1 means true: 0.5 and 2 both set false.
    if (param.Type == AnimParamType::Bool) animator.SetBool(param.NameHash, param.Value == 1);
    else if (param.Type == AnimParamType::Float) animator.SetFloat(param.NameHash, param.Value);
    else if (param.Type == AnimParamType::Int) animator.SetInteger(param.NameHash, static_cast<int>(param.Value));
}

}  // namespace

void PedestrianAnimationStateAuthoring::Bake(Baker& baker) {
    // Both are needed. If one is missing, no AnimationDataBlobReference is baked at all.
    if (!animationCollectionContainer || !pedestrianAnimatorDataPreset) {
        Log::Error("{}: nobody is animated without a collection of animations and a preset of states", Name());
        return;
    }
    const AnimatorDataPreset& preset = *pedestrianAnimatorDataPreset;
    AnimationDataBlob tables{.movementAnimationBinding = preset.movementAnimationBinding};
    for (const auto& [state, row] : preset.legacyAnimationData) tables.legacyAnimationData[state] = Hashed(row);
    for (const auto& [state, row] : preset.pureAnimationData) {
        // An unknown Guid costs only its own row. The others are still baked, and
        // GetGPUAnimationData gives 0 for that state.
        if (const auto* animation = animationCollectionContainer->GetAnimation(row.AnimationGUID))
            tables.gpuAnimationData[state] = {animation->Hash()};
        else {
            Log::Error("{}: no animation in {} has the Guid '{}'", preset.Path(), animationCollectionContainer->Path(),
                       row.AnimationGUID);
        }
    }
    // Goes on an entity of its own, since the tables are shared and belong to no single
    // pedestrian.
    baker.Add(baker.Extra(), AnimationDataBlobReference{MakeRecord(std::move(tables))});
}

AnimationState AnimationDataBlob::GetAnimationState(MovementState movementState) const {
    const AnimationState* state = movementAnimationBinding.Find(movementState);
    return state ? *state : AnimationState::Default;
}

// Searches the rows one by one, as the table is keyed the other way round. If two states share a
// clip, the first row found wins, so the answer need not be the state that was asked for.
AnimationState AnimationDataBlob::GetAnimationState(int32_t gpuHash) const {
    for (const auto& [state, row] : gpuAnimationData) {
        if (row.AnimationHash == gpuHash) return state;
    }
    return AnimationState::Default;
}

// 0 stands for no clip, and GPUAnimatorCustomStateSystem tests for it before it makes a request.
int32_t AnimationDataBlob::GetGPUAnimationData(AnimationState animationState) const {
    const GPUAnimationDataComponent* row = gpuAnimationData.Find(animationState);
    return row ? row->AnimationHash : 0;
}

// Without a row the animator is left untouched, and the caller learns of it by the false.
bool AnimationDataBlob::PlayAnimation(Animator& animator, AnimationState animationState) const {
    const LegacyAnimationDataComponent* row = legacyAnimationData.Find(animationState);
    if (!row) return false;
    SetParam(animator, row->Param1);
    SetParam(animator, row->Param2);
    return true;
}

// For a rig that appears while the state already lasts: sets the parameters, then jumps to the
// place in the clip that fits the time passed.
bool AnimationDataBlob::PlayAnimation(Animator& animator, AnimationState animationState, float timestamp, float clipLength,
                                      float startTime) const {
    if (!PlayAnimation(animator, animationState)) return false;
    // Cannot be null here, since the call above found the same row.
    const LegacyAnimationDataComponent& row = *legacyAnimationData.Find(animationState);
    // The part of the current pass, from 0 up to 1. With a timestamp of 3, a start time of 2 and a
    // clip of 4 seconds, 5 leaves 1, which gives 0.25. A length of 0 would divide by zero, so it
    // begins at the start.
    const float passes = clipLength > 0 ? std::fmod(timestamp + startTime, clipLength) / clipLength : 0;
    animator.Play(row.StateNameHash, {.Layer = row.StateLayer, .NormalizedTime = passes});
    return true;
}

// False also if the state has a row but no parameter for its end, so true means that one was
// handed to the animator.
bool AnimationDataBlob::ExitAnimation(Animator& animator, AnimationState animationState) const {
    const LegacyAnimationDataComponent* row = legacyAnimationData.Find(animationState);
    if (!row || row->ExitParam.Type == AnimParamType::None) return false;
    SetParam(animator, row->ExitParam);
    return true;
}

}  // namespace city
