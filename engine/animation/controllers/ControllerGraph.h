#pragma once

#include "engine/animation/AnimationName.h"
#include "engine/animation/Motion.h"

#include <memory>
#include <optional>

namespace engine {

// A controller with indexes in place of its names. All animators that use the controller share it.
struct ControllerGraph {
    static constexpr size_t MostLayers = 32, MostBlended = 32;

    struct Parameter {
        AnimationName Name;
        double Start = 0;  // a double holds every value of all four kinds
        bool IsTrigger = false;
    };
    struct Clip {
        std::shared_ptr<const Motion> Data;
        std::vector<uint32_t> Slots;  // of each of its tracks
        Vec2 At{0, 0};
    };
    struct State {
        std::string Name;
        AnimationName Id;
        std::vector<Clip> Clips;
        std::vector<size_t> BlendBy;
        float Settle = 0;
        float Speed = 1;
        std::optional<size_t> SpeedBy;
    };
    struct Condition {
        enum class Test : uint8_t { Equal, Unequal, Less, Greater };
        size_t Parameter;
        Test Is;
        double Value;
    };
    struct Transition {
        std::optional<size_t> From;  // none: any state
        size_t To = 0;
        std::vector<Condition> Conditions;
        std::optional<float> ExitTime;
        float Fade = 0;
    };
    struct Layer {
        float Weight = 1;
        std::vector<std::string> Bones, Except, Steady;
        bool Adds = false;
        std::string Source;         // file and line
        std::vector<State> States;  // never none
        std::vector<Transition> Transitions;

        std::optional<size_t> FindState(AnimationName name) const;
    };

    std::string Source;  // for log lines
    std::vector<Parameter> Parameters;
    std::vector<Layer> Layers;
    std::vector<Track> Slots;  // all that any clip drives. A pose is one value for each

    std::optional<size_t> FindParameter(AnimationName name) const;
};

}  // namespace engine
