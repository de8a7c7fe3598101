#pragma once

#include "engine/animation/Animator.h"
#include "engine/animation/controllers/ControllerGraph.h"

namespace engine {

// A state that runs, or fades out.
struct Playback {
    // Walks share one clock, which keeps their steps together. All other clips share the second: somebody who begins to walk
    // does not step at the pace at which they breathed.
    struct Clock {
        double Time = 0;    // normalised
        float Weight = 0;   // of its clips together
        float Seconds = 1;  // of one pass
    };

    const ControllerGraph::State* State = nullptr;
    float Weight = 1;
    float Speed = 1;
    Vec2 Point{0, 0};  // where its blend is
    std::array<Clock, 2> Clocks;
    std::array<float, ControllerGraph::MostBlended> Shares{};  // of the state's clips

    static size_t ClockOf(const Motion& motion) { return motion.Travel != Zero; }
    const Clock& MainClock() const { return Clocks[Clocks[1].Weight > Clocks[0].Weight]; }
};

// Where one animator is in its controller. It knows nothing of scene objects.
class StateMachines {
public:
    struct Layer {
        float Weight = 1;
        float FadeLeft = 0;             // seconds
        std::vector<Playback> Playing;  // the last is the current one; the weights add up to 1
    };

    explicit StateMachines(const ControllerGraph& graph);

    std::vector<double> Parameters;
    std::vector<Layer> Layers;
    std::vector<AnimationEvent> Events;  // that wait to be delivered
    float Stride = 1;

    void StartOver();  // the layers keep their weights
    void Enter(size_t layer, size_t state, float fade, double normalizedTime = 0);
    void Advance(float seconds);
    AnimatorStateInfo Current(size_t layer) const;

private:
    struct Due {
        const ControllerGraph::Transition* Transition;
        float Wait;  // seconds
    };

    Vec2 WantedPoint(const ControllerGraph::State& state) const;
    void Weigh(Playback& playback, float passed) const;
    bool Allows(const ControllerGraph::Transition& transition, bool leadsToItself) const;
    std::optional<Due> NextTransition(size_t layer) const;
    void AdvanceLayer(size_t layer, float seconds);
    void Pass(Layer& layer, float seconds);
    void Pass(Playback& playback, float seconds, float layerWeight);

    const ControllerGraph& graph_;
    std::vector<size_t> taken_;  // triggers that transitions took in this frame
};

}  // namespace engine
