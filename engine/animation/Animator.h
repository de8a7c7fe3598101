#pragma once

#include "engine/animation/AnimationName.h"
#include "engine/animation/AnimatorController.h"
#include "engine/animation/Reach.h"

#include <array>
#include <memory>

namespace engine {

struct AnimationEvent {
    std::string_view Name;
    float Weight = 1;  // of its clip: in its blend, its fade and its layer
};

// A component beside an animator derives from this too, to hear the events of the clips.
class AnimationListener {
public:
    virtual void OnAnimationEvent(const AnimationEvent& event) = 0;

protected:
    ~AnimationListener() = default;
};

struct AnimatorStateInfo {
    std::string_view Name;
    int32_t Hash = 0;
    float Length = 0;          // seconds of one pass, at the state's present speed
    float NormalizedTime = 0;  // passes since it began; not wrapped

    bool IsName(AnimationName name) const { return Hash == name.Hash; }
};

struct StateStart {
    std::optional<int> Layer;             // none: the first that has the state
    std::optional<float> NormalizedTime;  // none: from its start, but a state that runs already goes on
    float Fade = 0;                       // seconds
};

// Plays the clips of a controller on the objects below its own. All animators advance together, on all cores, just before
// the late hooks; they need no window.
//
// While it is switched off it keeps its states and leaves the objects alone. When its object is deactivated, as in a pool,
// states and parameters start over.
class Animator final : public Component {
public:
    Ref<AnimatorController> controller;
    float stride = 1;          // how large the body is beside the one that the walks were made for; a smaller one steps faster
    bool restsUnseen = false;  // time stands still for it while no camera sees it
    float radius = 2.5f;       // around its object, in which all lies that a camera could see of it
    bool applyRootMotion = false;  // only kept: no clip moves its object

    Animator();
    ~Animator() override;

    // An unknown name does nothing, and reads as 0.
    void SetFloat(AnimationName name, float value) { Set(name, value); }
    void SetInteger(AnimationName name, int value) { Set(name, value); }
    void SetBool(AnimationName name, bool value) { Set(name, value); }
    void SetTrigger(AnimationName name) { Set(name, 1); }  // reads as true until a transition takes it
    void ResetTrigger(AnimationName name) { Set(name, 0); }
    float GetFloat(AnimationName name) const { return static_cast<float>(Get(name)); }
    int GetInteger(AnimationName name) const;
    bool GetBool(AnimationName name) const { return Get(name) != 0; }

    // An unknown layer does nothing, and reads as empty.
    void SetLayerWeight(int layer, float weight);
    AnimatorStateInfo CurrentState(int layer = 0) const;  // during a fade, the one that fades in

    // False when there is no such state.
    bool Play(AnimationName state, const StateStart& start = {});

    LimbGoal& Goal(Limb limb) { return goals_[static_cast<size_t>(limb)]; }

    // Moves this one on by itself, now. With 0 seconds the objects take the pose of the present states.
    void Advance(float seconds);
    // Looks for the driven objects anew, after some were added or exchanged.
    void Rebind();

private:
    friend void AdvanceAnimators();
    struct Inside;

    void OnDisable() override;
    void Set(AnimationName name, double value);
    double Get(AnimationName name) const;
    Inside* Running() const;  // null without a controller
    bool Prepare();
    void Animate(float seconds);  // on any thread
    void Finish();
    void ReachGoals();
    void DeliverEvents();

    mutable std::unique_ptr<Inside> inside_;
    std::array<LimbGoal, 4> goals_;
};

}  // namespace engine
