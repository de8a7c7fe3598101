#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

// What shows a pedestrian, as data: a crowd skin that plays from an atlas, a classic rig of scene objects, or a dummy. Times
// are seconds of the world. A hash is that of a clip's name; 0 asks for nothing, and so does -1, which stands for no name.
namespace city {

// --- which clip ---

// Stored by number.
enum class AnimationState : int32_t {
    Default = 0,
    Idle = 1,
    Walking = 2,
    Running = 3,
    Talking1 = 4,
    Talking2 = 5,
    Talking3 = 6,
    StandToSit = 7,
    SittingIdle = 8,
    SitToStand = 9,
    Cowering = 10,
    WalkingLeft = 11,
    WalkingRight = 12,
    WalkingBack = 13,
};

struct AnimationStateComponent {
    city::AnimationState NewAnimationState = city::AnimationState::Default;  // the custom state that is asked for, if any
    float NewStartPlaybacktime = 0;                                          // how far into its clip it is to begin
    city::AnimationState AnimationState = city::AnimationState::Default;
    city::AnimationState PreviousAnimationState = city::AnimationState::Default;
    float StartTime = 0;  // of AnimationState
};

// A custom state, such as sitting or talking, chooses the clip in place of the movement. See AnimatorStateExtension.
struct CustomAnimatorStateTag : Switchable {};
struct HasCustomAnimationTag : Switchable {};      // there is a skin that shows it
struct WaitForCustomAnimationTag : Switchable {};  // there is none
struct UpdateCustomAnimationTag : Switchable {};   // asks an animator to apply NewAnimationState
struct ExitCustomAnimationTag : Switchable {};     // asks a rig to leave it

// --- any skin ---

struct HasSkinTag : Switchable {};
// The skin stays, in view or not.
struct DisableUnloadSkinTag {};

// --- the crowd skin ---

struct GPUSkinTag : Switchable {};

struct SkinAnimatorData {
    int SkinIndex = 0;
    float StartAnimationTime = 0;  // of the current clip
    int32_t CurrentAnimationHash = 0;
    bool UniqueAnimation = false;  // it holds an instance of the clip for itself
    float LoadSkinTimestamp = 0;
};

// A request for another clip, which is pending while UpdateSkinTag is on.
struct SkinUpdateComponent {
    int32_t NewAnimationHash = 0;
    bool UniqueAnimation = false;  // who asks also drives the shader's times
    float StartTime = 0;           // into the clip
    float Timestamp = 0;           // of a request by the animator graph
};
struct UpdateSkinTag : Switchable {};

// The instance of a clip that it holds for itself.
struct TakenAnimationDataComponent : CleanUp {
    int SkinIndex = 0;
    int32_t AnimationHash = 0;
    int TakenMeshIndex = 0;
};

// A walk through the animator graph, which runs while HasAnimTransitionTag is on. The entities are nodes of the graph.
struct AnimationTransitionData {
    bool IsInitialized = false;  // the current state has been set up
    float Speed = 0;
    int32_t LastAnimHash = -1;  // of the last state that was entered at the end of a clip
    Entity CurrentAnimationState;
    Entity CurrentTransitionState;
    Entity NextAnimationState;
    float StartTime = 0;  // into its clip, at which a state begins

    bool HasNextState() const { return NextAnimationState != Entity(); }
    bool HasTransitionState() const { return CurrentTransitionState != Entity(); }
};
struct HasAnimTransitionTag : Switchable {};

// What the shader is told of one entity: how far it is into its clip, and the clip that it fades into at the end of that.
struct ShaderPlaybackTime {
    float Value = -1;  // negative: by the clock of all
};
struct ShaderTargetPlaybackTime {
    float Value = 0;  // where the target is when it takes over
};
struct ShaderTransitionTime {
    float Value = 0;  // the length of the fade
};
struct ShaderTargetFrameStepInvData {
    float Value = 0;  // frames a second; no target unless it is positive
};
struct ShaderTargetFrameOffsetData {
    Vec2 Value{0, 0};
};

// The stage's time in this frame: a single component. That clock runs on from world to world, so it is no part of one's state.
struct EntityTime : Unhashed {
    float EngineTime = 0;
};

// --- the classic rig ---

// The rig is the skin, or is about to be.
struct HybridLegacySkinTag : Switchable {};

// Has a crowd skin and a rig, and changes between them.
struct HybridGPUSkinTag {};
struct HybridGPUSkinData {
    float InitTime = 0;  // when it began to change to the rig; 0 while it doesn't
};
// Keeps to the crowd skin.
struct PreventHybridSkinTagTag : Switchable {};

// --- the dummy ---

struct DummySkinData {
    bool UnloadRenderBounds = false;  // off: once shown, it is drawn for good
    Entity DummyEntity;               // which draws it
};
struct DummySkinEnabledTag : Switchable {};
struct LoadDummySkinInViewTag {};
struct LoadDummySkinIfOutOfCameraTag {};  // but in range

}  // namespace city
