#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/crowd/Components.h"
#include "city/crowd/CrowdAnimations.h"
#include "city/pedestrians/Components.h"
#include "engine/base/Dictionary.h"

namespace engine {
class Animator;
}

// From what a pedestrian does to what is played: a clip of a crowd skin, or a state of a rig's animator.
namespace city {

// The clips that code knows by name.
namespace PedestrianGPUAnimationsConstans {

inline constexpr int32_t Idle_Anim_Hash = AnimUtils::StringToHash("Idle");
inline constexpr int32_t Walking_Anim_Hash = AnimUtils::StringToHash("Walking");
inline constexpr int32_t Running_Anim_Hash = AnimUtils::StringToHash("Running");
inline constexpr int32_t Talking_Anim1_Hash = AnimUtils::StringToHash("Talking1");
inline constexpr int32_t Talking_Anim2_Hash = AnimUtils::StringToHash("Talking2");
inline constexpr int32_t Talking_Anim3_Hash = AnimUtils::StringToHash("Talking3");
inline constexpr int32_t SittingIn_Anim_Hash = AnimUtils::StringToHash("StandToSit");
inline constexpr int32_t SittingIdle_Anim_Hash = AnimUtils::StringToHash("SittingIdle");
inline constexpr int32_t SittingOut_Anim_Hash = AnimUtils::StringToHash("SitToStand");

constexpr std::array<int32_t, 3> GetMovementHashes() { return {Idle_Anim_Hash, Walking_Anim_Hash, Running_Anim_Hash}; }
// 0 for Default.
constexpr int32_t GetAnimationHash(MovementState state) {
    return state == MovementState::Default ? 0 : GetMovementHashes().at(static_cast<size_t>(state) - 1);
}

}  // namespace PedestrianGPUAnimationsConstans

// --- as content says it ---

enum class AnimParamType : uint8_t {
    None,
    Bool,  // true for 1 alone
    Float,
    Int,
};

// The parameters that lead a rig's controller into a state, and the one that leads it out.
struct LegacyAnimationData {
    std::string StateName;
    int StateLayer = 0;
    AnimParamType ParamType1 = AnimParamType::None, ParamType2 = AnimParamType::None;
    std::string ParamName1, ParamName2;
    float Value1 = 0, Value2 = 0;
    AnimParamType ExitParamType = AnimParamType::None;
    std::string ExitParamName;
    float ExitValue = 0;
};

struct GPUAnimationData {
    std::string AnimationGUID;
};

class AnimatorDataPreset final : public SettingsAsset {
public:
    Dictionary<AnimationState, LegacyAnimationData> legacyAnimationData;
    Dictionary<AnimationState, GPUAnimationData> pureAnimationData;
    Dictionary<MovementState, AnimationState> movementAnimationBinding;
};

class PedestrianAnimationStateAuthoring final : public SyncConfigBase {
public:
    Ref<AnimationCollectionContainer> animationCollectionContainer;
    Ref<AnimatorDataPreset> pedestrianAnimatorDataPreset;

    void Bake(Baker& baker) override;
};

// --- as systems read it ---

struct AnimatorParam {
    AnimParamType Type = AnimParamType::None;
    int32_t NameHash = 0;
    float Value = 0;
};

struct LegacyAnimationDataComponent {
    int StateLayer = 0;
    int32_t StateNameHash = 0;
    AnimatorParam Param1, Param2, ExitParam;
};

struct GPUAnimationDataComponent {
    int32_t AnimationHash = 0;
};

// What returns a bool gives false for a state that has no row, and then does nothing.
struct AnimationDataBlob {
    Dictionary<AnimationState, LegacyAnimationDataComponent> legacyAnimationData;
    Dictionary<AnimationState, GPUAnimationDataComponent> gpuAnimationData;
    Dictionary<MovementState, AnimationState> movementAnimationBinding;

    // Default, or 0, without a row.
    AnimationState GetAnimationState(MovementState movementState) const;
    AnimationState GetAnimationState(int32_t gpuHash) const;  // the first that has it
    int32_t GetGPUAnimationData(AnimationState animationState) const;

    // Sets the parameters, and leaves the way to the controller.
    bool PlayAnimation(Animator& animator, AnimationState animationState) const;
    // Also puts the animator into the state at once, at `timestamp + startTime` of a clip that repeats.
    bool PlayAnimation(Animator& animator, AnimationState animationState, float timestamp, float clipLength,
                       float startTime = 0) const;
    bool ExitAnimation(Animator& animator, AnimationState animationState) const;
};
struct AnimationDataBlobReference {
    RecordRef<AnimationDataBlob> Config;
};

}  // namespace city
