/*
 * Decides which states play in each layer, how much each counts and where its clocks stand.
 * Advance takes the layers in order: it weighs what plays by the parameters, cuts the time at due
 * transitions, and passes each piece on to the clocks and the fade. Playing holds the states of a
 * layer from the oldest to the current one at the back, and it is never empty after StartOver.
 * Clip events that the clocks pass pile up in Events until someone takes them. Triggers are put
 * back to 0 only after the last layer, so the layers cannot be advanced independently.
 */
#include "engine/animation/animator/StateMachines.h"

#include <algorithm>

namespace engine {

namespace {

using Graph = ControllerGraph;

bool Holds(const Graph::Condition& condition, double value) {
    using enum Graph::Condition::Test;
    if (condition.Is == Less) return value < condition.Value;
    if (condition.Is == Greater) return value > condition.Value;
    // Equal, or for the test that is left its opposite.
    return (value == condition.Value) == (condition.Is == Equal);
}

// Gradient band interpolation: a clip's share falls evenly to 0 on the way to any other. Along one axis that is the plain
// mix of the two neighbours.
float ShareOf(const Graph::Clip& clip, const std::vector<Graph::Clip>& all, Vec2 point) {
    float share = 1;
    for (const Graph::Clip& other : all) {
        const Vec2 way = other.At - clip.At;
        // With clips at 0, 2 and 6 and the point at 3, the clip at 2 gets 1 - 4 / 16 = 0.75, the
        // one at 6 gets 1 - 12 / 16 = 0.25, and the one at 0 falls below 0.
        if (&other != &clip) share = std::min(share, 1 - Dot(point - clip.At, way) / Dot(way, way));
        if (share <= 0) return 0;
    }
    return share;
}

// How often an event was passed up to a time. The slack keeps the rounding of many small steps from deciding it.
double PassesOf(const ClipEvent& event, const Motion& motion, double time) {
    constexpr double Slack = 1e-4;
    // A looping event at 0.5 counts 0 passes at time 0.5, 1 at 0.6 and 2 at 1.6. An event at the
    // very end is drawn slightly forward, so that it has passed at time 1.
    const double passes = std::ceil(time - std::min<double>(event.Time / motion.Seconds, 1 - 2 * Slack) - Slack);
    return motion.Loops ? passes : std::clamp(passes, 0.0, 1.0);
}

// Seconds until a playback comes to an exit time. A loop comes by there in every pass.
float WaitFor(float exitTime, const Playback& playback) {
    const Playback::Clock& clock = playback.MainClock();
    const bool loops = !playback.State->Clips.empty() && playback.State->Clips.front().Data->Loops;
    double left = exitTime - clock.Time;
    // At time 2.75 and exit 0.5, left is -2.25 and becomes 0.75, the middle of the next pass. An
    // exit time above 1 counts from the start instead and, once reached, stays reached.
    if (loops && exitTime <= 1 && left < 0) left -= std::floor(left);
    if (left <= 0) return 0;
    // Standing still or running backwards never gets there, and an infinite wait is longer than a
    // frame.
    return playback.Speed > 0 ? static_cast<float>(left) * clock.Seconds / playback.Speed : INFINITY;
}

}  // namespace

StateMachines::StateMachines(const Graph& graph) : graph_(graph) {
    for (const Graph::Layer& layer : graph.Layers) Layers.push_back({.Weight = layer.Weight});
    StartOver();
}

// The parameters have to be filled first, since Enter weighs the new state by them. Layer weights
// keep what was set.
void StateMachines::StartOver() {
    Parameters.clear();
    for (const Graph::Parameter& parameter : graph_.Parameters) Parameters.push_back(parameter.Start);
    for (size_t layer = 0; layer < Layers.size(); ++layer) Enter(layer, /*state=*/0, /*fade=*/0);
    Events.clear();
}

void StateMachines::Enter(size_t index, size_t state, float fade, double normalizedTime) {
    constexpr size_t MostPlaying = 4;
    Layer& layer = Layers[index];
    if (fade <= 0) layer.Playing.clear();
    if (layer.Playing.size() == MostPlaying) {
        // The oldest state makes room and hands its weight to the next, so the weights still sum
        // to 1.
        layer.Playing[1].Weight += layer.Playing[0].Weight;
        layer.Playing.erase(layer.Playing.begin());
    }
    layer.FadeLeft = fade;
    // With a fade the state begins at weight 0 and Pass raises it; without one it is alone and
    // counts fully.
    layer.Playing.push_back({.State = &graph_.Layers[index].States[state],
                             .Weight = fade > 0 ? 0.0f : 1.0f,
                             .Clocks = {{{normalizedTime}, {normalizedTime}}}});
    // Put right at the wanted point, so a new state does not begin by settling from elsewhere.
    layer.Playing.back().Point = WantedPoint(graph_.Layers[index].States[state]);
    Weigh(layer.Playing.back(), /*passed=*/0);
}

Vec2 StateMachines::WantedPoint(const Graph::State& state) const {
    constexpr double Farthest = 1e6;
    Vec2 point(0);
    for (size_t axis = 0; axis < state.BlendBy.size(); ++axis)
        point[static_cast<int>(axis)] = static_cast<float>(std::clamp(Parameters[state.BlendBy[axis]], -Farthest, Farthest));
    return point;
}

// Works out what follows from the parameters: the speed, the shares of the clips, and how long a pass takes.
void StateMachines::Weigh(Playback& playback, float passed) const {
    constexpr double Fastest = 1000;
    constexpr float Near = 1e-3f;
    const Graph::State& state = *playback.State;
    playback.Speed =
        static_cast<float>(std::clamp(state.Speed * (state.SpeedBy ? Parameters[*state.SpeedBy] : 1), -Fastest, Fastest));
    // left is what remains of the gap, which shrinks exponentially: with Settle 0.1 and 0.1
    // seconds passed, about 37 % is left. Within a thousandth, or without Settle, the point is
    // simply reached.
    const Vec2 point = WantedPoint(state), left = (point - playback.Point) * std::exp(-passed / std::max(state.Settle, 1e-6f));
    playback.Point = state.Settle > 0 && Dot(left, left) > Near * Near ? point - left : point;

    float sum = 0;
    for (size_t i = 0; i < state.Clips.size(); ++i)
        sum += playback.Shares[i] = ShareOf(state.Clips[i], state.Clips, playback.Point);
    std::array<float, 2> weights{}, seconds{};
    for (size_t i = 0; i < state.Clips.size(); ++i) {
        const Motion& motion = *state.Clips[i].Data;
        const size_t clock = Playback::ClockOf(motion);
        weights[clock] += playback.Shares[i] /= sum;
        // A clock's pass takes the weighted mean of its clips' lengths, so they stay in step: 1
        // and 0.5 seconds at half each give 0.75. Clips that travel are stretched by Stride.
        seconds[clock] += playback.Shares[i] * motion.Seconds * (motion.Travel == Zero ? 1 : Stride);
    }
    for (size_t clock = 0; clock < 2; ++clock) {
        playback.Clocks[clock].Weight = weights[clock];
        // A clock that no clip uses keeps its length, since 0 / 0 would spoil its time.
        if (weights[clock] > 0) playback.Clocks[clock].Seconds = seconds[clock] / weights[clock];
    }
}

AnimatorStateInfo StateMachines::Current(size_t layer) const {
    // Weighed on a copy, so a parameter set just now already shows in the answer while the
    // playback stays untouched.
    Playback playback = Layers[layer].Playing.back();
    Weigh(playback, /*passed=*/0);
    const Playback::Clock& clock = playback.MainClock();
    const float length = playback.Speed == 0 ? clock.Seconds : clock.Seconds / std::abs(playback.Speed);
    return {playback.State->Name, playback.State->Id.Hash, length, static_cast<float>(clock.Time)};
}

// A transition from any state starts its own state anew only by a trigger: a bool would do so in every frame.
bool StateMachines::Allows(const Graph::Transition& transition, bool leadsToItself) const {
    const auto holds = [&](const Graph::Condition& condition) { return Holds(condition, Parameters[condition.Parameter]); };
    const auto isTrigger = [&](const Graph::Condition& condition) { return graph_.Parameters[condition.Parameter].IsTrigger; };
    // No conditions at all count as fulfilled, which leaves the exit time alone to decide.
    return std::ranges::all_of(transition.Conditions, holds) &&
           (transition.From || !leadsToItself || std::ranges::any_of(transition.Conditions, isTrigger));
}

std::optional<StateMachines::Due> StateMachines::NextTransition(size_t layer) const {
    const Playback& current = Layers[layer].Playing.back();
    const auto state = static_cast<size_t>(current.State - graph_.Layers[layer].States.data());
    std::optional<Due> next;
    for (const Graph::Transition& transition : graph_.Layers[layer].Transitions) {
        if (transition.From.value_or(state) != state || !Allows(transition, transition.To == state)) continue;
        const float wait = transition.ExitTime ? WaitFor(*transition.ExitTime, current) : 0;
        // Strictly less, so of two that are due at once the one listed first wins.
        if (!next || wait < next->Wait) next = Due{&transition, wait};
    }
    return next;
}

void StateMachines::Advance(float seconds) {
    taken_.clear();
    for (size_t layer = 0; layer < Layers.size(); ++layer) {
        // AdvanceLayer clears a trigger as soon as it is used, so within one layer it serves only
        // one transition.
        for (const size_t trigger : taken_) Parameters[trigger] = 1;  // every layer gets to see it
        AdvanceLayer(layer, seconds);
    }
    for (const size_t trigger : taken_) Parameters[trigger] = 0;
}

// A frame is cut where a transition is due, so that a long frame gives what many short ones would.
void StateMachines::AdvanceLayer(size_t index, float seconds) {
    constexpr int MostTransitions = 16;
    Layer& layer = Layers[index];
    for (Playback& playback : layer.Playing) Weigh(playback, seconds);
    for (int count = 0; count < MostTransitions; ++count) {
        const std::optional<Due> due = NextTransition(index);
        // After the first transition, one that is due at once waits for the next frame, so states
        // cannot chase each other in a circle within a frame.
        if (!due || due->Wait > seconds || (count > 0 && due->Wait == 0)) break;
        // The old state is played up to the cut first. Of 0.1 seconds with a transition due in
        // 0.03, it gets 0.03 and the new one the remaining 0.07.
        Pass(layer, due->Wait);
        seconds -= due->Wait;
        for (const Graph::Condition& condition : due->Transition->Conditions) {
            if (!graph_.Parameters[condition.Parameter].IsTrigger || Parameters[condition.Parameter] == 0) continue;
            Parameters[condition.Parameter] = 0;
            taken_.push_back(condition.Parameter);
        }
        Enter(index, due->Transition->To, due->Transition->Fade);
    }
    Pass(layer, seconds);
}

void StateMachines::Pass(Layer& layer, float seconds) {
    if (seconds <= 0) return;
    // With 0.4 seconds of fade left and 0.1 passing, kept is 0.75: a leaving weight of 1 becomes
    // 0.75 and the new state gets 0.25. The next 0.1 keeps two thirds, which gives 0.5 each, so
    // the fade is linear.
    const float fading = std::min(seconds, layer.FadeLeft), kept = seconds < layer.FadeLeft ? 1 - seconds / layer.FadeLeft : 0;
    layer.FadeLeft -= fading;
    Playback& current = layer.Playing.back();
    for (Playback& leaving : std::span(layer.Playing.data(), &current)) {
        leaving.Weight *= kept;
        Pass(leaving, fading, layer.Weight);
    }
    current.Weight = 1 - (1 - current.Weight) * kept;
    Pass(current, seconds, layer.Weight);
    // After the last use of current, which the erasing makes invalid.
    if (kept == 0) layer.Playing.erase(layer.Playing.begin(), layer.Playing.end() - 1);
}

void StateMachines::Pass(Playback& playback, float seconds, float layerWeight) {
    const std::array<Playback::Clock, 2> before = playback.Clocks;
    for (Playback::Clock& clock : playback.Clocks) clock.Time += static_cast<double>(seconds) * playback.Speed / clock.Seconds;
    // Clocks run on in a layer without weight, so it is in step when it gets some, but its events
    // stay silent.
    if (layerWeight == 0) return;
    for (size_t i = 0; i < playback.State->Clips.size(); ++i) {
        if (playback.Shares[i] == 0) continue;
        const Motion& motion = *playback.State->Clips[i].Data;
        const size_t clock = Playback::ClockOf(motion);
        for (const ClipEvent& event : motion.Events) {
            const double passes =
                PassesOf(event, motion, playback.Clocks[clock].Time) - PassesOf(event, motion, before[clock].Time);
            // One entry for each pass: a loop going from 0.4 to 2.6 meets an event at 0.5 three
            // times. The count is made positive, so playing backwards raises events too.
            Events.insert(Events.end(), static_cast<size_t>(std::abs(passes)),
                          {event.Name, playback.Shares[i] * playback.Weight * layerWeight});
        }
    }
}

}  // namespace engine
