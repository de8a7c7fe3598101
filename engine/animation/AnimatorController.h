#pragma once

#include "engine/animation/AnimationClip.h"

#include <optional>

namespace engine {

struct ControllerGraph;

struct BlendedClip {
    Ref<AnimationClip> Clip;
    std::vector<float> At;  // the values of the blend's parameters at which it plays alone
    SourceLine Line;
};

// It plays a clip, or blends several. With neither it is empty, and lets the layers below through.
struct ControllerState {
    std::string Name;
    Ref<AnimationClip> Clip;
    std::vector<std::string> BlendBy;  // one float or two
    std::vector<BlendedClip> Blend;
    float Settle = 0;  // seconds in which the blend comes near to where its floats have jumped
    float Speed = 1;
    std::string SpeedBy;  // a float that scales the speed
    SourceLine Line;
};

struct ControllerTransition {
    static constexpr std::string_view FromAny = "*";

    std::vector<std::string> From;
    std::string To;
    std::vector<std::string> When;  // all must hold: "Jump", "!Grounded", "Speed > 0.1", "Gear == 1", also < and !=
    std::optional<float> ExitTime;  // not before this normalised time; 1 for a transition without conditions
    float Fade = 0.15f;             // seconds
    SourceLine Line;
};

struct ControllerLayer {
    float Weight = 1;
    std::vector<std::string> Bones;   // it drives these and all below them; none: everything
    std::vector<std::string> Except;  // but not these, and nothing below them
    // The last of these faces as in the layer's clips, however the layers below turn the first one's parent. They share the
    // twist.
    std::vector<std::string> Steady;
    bool Adds = false;                    // only what changes since a clip's beginning counts, on top of the layers below
    std::vector<ControllerState> States;  // it begins in the first
    std::vector<ControllerTransition> Transitions;  // of several that are due, the first is taken
    SourceLine Line;
};

// The state machines of an animator, one for each layer. Later layers cover earlier ones.
class AnimatorController final : public SettingsAsset {
public:
    Dictionary<std::string, float> floats;  // with the values that they begin with
    Dictionary<std::string, int> integers;
    Dictionary<std::string, bool> bools;
    std::vector<std::string> triggers;
    std::vector<ControllerLayer> layers;

    // Made on first use, without what is wrong, which the log names. Later changes of the fields don't count.
    const std::shared_ptr<const ControllerGraph>& Graph() const;

private:
    mutable std::shared_ptr<const ControllerGraph> graph_;
};

}  // namespace engine
