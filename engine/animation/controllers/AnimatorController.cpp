/*
 * Describes how controller assets are written, and compiles them into a ControllerGraph, where
 * indexes replace the names of parameters, states and tracks. The first call of
 * AnimatorController::Graph() runs the Compiler and keeps the result. Parameters go in first, then
 * layer by layer the states and after them the transitions, because each step looks up what the
 * earlier ones stored. A mistake in the asset stops nothing: the part that holds it is logged with
 * its line and left out, and the rest is compiled.
 */
#include "engine/animation/AnimatorController.h"

#include "engine/animation/controllers/ControllerGraph.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

#include <sstream>

namespace engine {

RECORD(BlendedClip) {
    field("clip", &BlendedClip::Clip);
    field("at", &BlendedClip::At).Range(-1e6, 1e6).Help("The values of the blend's parameters at which it plays alone");
    field("line", &BlendedClip::Line).Hidden();
}

RECORD(ControllerState) {
    field("name", &ControllerState::Name);
    field("clip", &ControllerState::Clip);
    field("blendBy", &ControllerState::BlendBy).Help("One float or two");
    field("blend", &ControllerState::Blend);
    field("settle", &ControllerState::Settle)
        .Range(0, 10)
        .Unit("s")
        .Help("How long the blend takes after a jump of its floats");
    field("speed", &ControllerState::Speed).Range(-100, 100);
    field("speedBy", &ControllerState::SpeedBy).Help("A float that scales the speed");
    field("line", &ControllerState::Line).Hidden();
}

RECORD(ControllerTransition) {
    field("from", &ControllerTransition::From).Help("States, or * for any");
    field("to", &ControllerTransition::To);
    field("when", &ControllerTransition::When).Help(R"(All must hold: "Jump" "!Grounded" "Speed > 0.1" "Gear == 1")");
    field("exitTime", &ControllerTransition::ExitTime).Range(0, 1000).Help("Not before so many passes of the clip");
    field("fade", &ControllerTransition::Fade).Range(0, 60).Unit("s");
    field("line", &ControllerTransition::Line).Hidden();
}

RECORD(ControllerLayer) {
    field("weight", &ControllerLayer::Weight).Range(0, 1);
    field("bones", &ControllerLayer::Bones).Help("It drives these and all below them; none: everything");
    field("except", &ControllerLayer::Except).Help("It leaves these and all below them alone");
    field("steady", &ControllerLayer::Steady)
        .Help("Bones that share the twist between what is below them and how the last of them faces in the clips");
    field("adds", &ControllerLayer::Adds).Help("What its clips change goes on top of the layers below");
    field("states", &ControllerLayer::States).Help("It begins in the first");
    field("transitions", &ControllerLayer::Transitions);
    field("line", &ControllerLayer::Line).Hidden();
}

ASSET(AnimatorController) {
    field("floats", &AnimatorController::floats);
    field("integers", &AnimatorController::integers);
    field("bools", &AnimatorController::bools);
    field("triggers", &AnimatorController::triggers);
    field("layers", &AnimatorController::layers);
}

namespace {

using Graph = ControllerGraph;
using Test = Graph::Condition::Test;

// Gives the first match, or nothing. The projection picks what is compared, such as the name of a
// parameter.
template <typename List, typename Value, typename Projection = std::identity>
std::optional<size_t> IndexIn(const List& list, const Value& value, Projection projection = {}) {
    const auto found = std::ranges::find(list, value, projection);
    return found == list.end() ? std::nullopt : std::optional<size_t>(found - list.begin());
}

// Works once: the constructor compiles everything, and Take() moves the graph out. The methods
// share graph_, which they read while it grows, and line_, which must be set before anything that
// may call LeaveOut().
class Compiler {
public:
    explicit Compiler(const AnimatorController& controller) {
        graph_.Source = controller.Path().empty() ? controller.Name() : controller.Path() + ".asset";
        // The order here fixes the indexes. If two kinds share a name, the lookup finds the one
        // added first, so a float hides a bool. Bools become 1 or 0, which lets conditions compare
        // plain numbers.
        for (const auto& [name, start] : controller.floats) graph_.Parameters.push_back({name, start});
        for (const auto& [name, start] : controller.integers) graph_.Parameters.push_back({name, static_cast<double>(start)});
        for (const auto& [name, start] : controller.bools) graph_.Parameters.push_back({name, start ? 1.0 : 0.0});
        for (const std::string& name : controller.triggers) graph_.Parameters.push_back({.Name = name, .IsTrigger = true});
        for (const ControllerLayer& layer : controller.layers) {
            line_ = layer.Line;
            // The layer joins the graph after Compile() returns. Until then the count of layers is
            // its own index, which is what LeaveOut() logs, beginning at 0.
            if (graph_.Layers.size() < Graph::MostLayers) graph_.Layers.push_back(Compile(layer));
            else LeaveOut("the layer", "there are too many");
        }
    }
    Graph Take() { return std::move(graph_); }

private:
    // Returns nullopt so that a caller with an optional result can log and give up in one
    // statement.
    std::nullopt_t LeaveOut(std::string_view what, std::string_view why) const {
        Log::Warning("{}, layer {}: {} is left out: {}", line_.In(graph_.Source), graph_.Layers.size(), what, why);
        return std::nullopt;
    }

    // The user is the part that is lost without the parameter; it serves the log line.
    std::optional<size_t> Parameter(const std::string& name, std::string_view user) const {
        if (const auto index = graph_.FindParameter(name)) return index;
        return LeaveOut(user, fmt::format("there is no parameter '{}'", name));
    }

    // Clips of all layers share one list of slots. With slots for A and B, a clip that drives B
    // and C gets slots 1 and 2, and C is appended. The same track thus has the same slot in each
    // clip, and their values can be mixed.
    Graph::Clip Compile(const AnimationClip& clip, Vec2 at) {
        Graph::Clip compiled{.Data = clip.Data(), .At = at};
        for (const Track& track : compiled.Data->Tracks) {
            const size_t slot = IndexIn(graph_.Slots, track).value_or(graph_.Slots.size());
            if (slot == graph_.Slots.size()) graph_.Slots.push_back(track);
            compiled.Slots.push_back(static_cast<uint32_t>(slot));
        }
        return compiled;
    }

    // An unknown parameter gives up the whole blend before any clip is added. The state itself
    // stays, without clips, so transitions to it still compile.
    void AddBlend(const ControllerState& state, Graph::State& compiled) {
        const std::string blend = fmt::format("the blend of '{}'", state.Name), member = "a clip in " + blend;
        if (state.BlendBy.empty() || state.BlendBy.size() > 2) return void(LeaveOut(blend, "blendBy takes one float or two"));
        for (const std::string& name : state.BlendBy) {
            const auto parameter = Parameter(name, blend);
            if (!parameter) return;
            compiled.BlendBy.push_back(*parameter);
        }
        for (const auto& [clip, at, line] : state.Blend) {
            line_ = line;
            // Missing numbers count as 0, so a blend by one float lies along x: 1.5 becomes (1.5,
            // 0). A list of the wrong length is turned away below.
            const Vec2 point(at.empty() ? 0 : at[0], at.size() < 2 ? 0 : at[1]);
            if (!clip) LeaveOut(member, "it names no clip");
            else if (at.size() != state.BlendBy.size()) LeaveOut(member, "'at' takes one number for each of blendBy");
            else if (IndexIn(compiled.Clips, point, &Graph::Clip::At)) LeaveOut(member, "another lies at the same values");
            else if (compiled.Clips.size() == Graph::MostBlended) LeaveOut(member, "there are too many");
            else compiled.Clips.push_back(Compile(*clip, point));
        }
    }

    // A blend goes before a single clip if both are given. If the parameter of speedBy is unknown,
    // SpeedBy stays empty and the state is kept.
    Graph::State Compile(const ControllerState& state) {
        Graph::State compiled{.Name = state.Name, .Id = state.Name, .Settle = state.Settle, .Speed = state.Speed};
        if (!state.SpeedBy.empty()) compiled.SpeedBy = Parameter(state.SpeedBy, fmt::format("speedBy of '{}'", state.Name));
        if (!state.Blend.empty()) AddBlend(state, compiled);
        else if (state.Clip) compiled.Clips.push_back(Compile(*state.Clip, {0, 0}));
        return compiled;
    }

    // Reads "Name", "!Name" or "Name sign number". Words are split at spaces, so "Speed>0.1" is
    // taken for one long name and finds no parameter.
    std::optional<Graph::Condition> Parse(const std::string& text, std::string_view user) const {
        static const Dictionary<std::string, Test> signs{
            {"==", Test::Equal}, {"!=", Test::Unequal}, {"<", Test::Less}, {">", Test::Greater}};
        const bool isNegated = text.starts_with('!');
        // The bool counts as 1 or 0 characters to skip, which drops the '!'.
        std::istringstream words(text.substr(isNegated));
        std::string name, sign;
        words >> name >> sign;
        const auto parameter = Parameter(name, user);
        if (!parameter) return std::nullopt;
        // A bare name asks for anything but 0, a negated one for exactly 0.
        if (sign.empty()) return Graph::Condition{*parameter, isNegated ? Test::Equal : Test::Unequal, 0};
        double value = 0;
        // Reading the number must use up the text: "Gear == 1 2" is refused, and so is a space at
        // the end. A '!' does not go with a sign. The check of the sign also guards the lookup
        // below, which would have nothing to point to.
        if (isNegated || !signs.Contains(sign) || !(words >> value) || !words.eof())
            return LeaveOut(user, fmt::format("'{}' is no condition", text));
        return Graph::Condition{*parameter, *signs.Find(sign), value};
    }

    // Makes one compiled transition for each entry of 'from': "Idle" and "Walk" give two that
    // differ only in From. The layer's states must be complete by now.
    void Add(const ControllerTransition& transition, Graph::Layer& layer) {
        line_ = transition.Line;
        const std::string what = fmt::format("a transition to '{}'", transition.To);
        const auto to = layer.FindState(transition.To);
        if (!to) return void(LeaveOut(what, "there is no such state"));
        if (transition.From.empty()) return void(LeaveOut(what, "it has no 'from'"));
        Graph::Transition compiled{.To = *to, .ExitTime = transition.ExitTime, .Fade = transition.Fade};
        for (const std::string& text : transition.When) {
            const auto condition = Parse(text, what);
            // One bad condition drops the whole transition. Without that condition it would be
            // allowed more often than the asset says.
            if (!condition) return;
            compiled.Conditions.push_back(*condition);
        }
        // With neither a condition nor an exit time there is nothing to wait for, so it waits for
        // one full pass of the clip.
        if (compiled.Conditions.empty() && !compiled.ExitTime) compiled.ExitTime = 1;
        for (const std::string& from : transition.From) {
            // From is empty both for * and for an unknown name, so the text must tell them apart.
            // An unknown name costs its own entry alone; the others still count.
            compiled.From = layer.FindState(from);
            if (compiled.From || from == ControllerTransition::FromAny) layer.Transitions.push_back(compiled);
            else LeaveOut(what, fmt::format("there is no state '{}'", from));
        }
    }

    Graph::Layer Compile(const ControllerLayer& layer) {
        Graph::Layer compiled{.Weight = layer.Weight,
                              .Bones = layer.Bones,
                              .Except = layer.Except,
                              .Steady = layer.Steady,
                              .Adds = layer.Adds,
                              .Source = layer.Line.In(graph_.Source)};
        for (const ControllerState& state : layer.States) {
            line_ = state.Line;
            // The first state of a name stays. Indexes count the states that were kept, not those
            // in the asset: if the second of three is left out, the third gets index 1.
            if (compiled.FindState(state.Name)) LeaveOut(fmt::format("the state '{}'", state.Name), "its name is taken");
            else compiled.States.push_back(Compile(state));
        }
        // Keeps the promise that a layer has a state, so that index 0, where it begins, is valid.
        // This one has no name and no clips.
        if (compiled.States.empty()) compiled.States.emplace_back();
        // Comes after all states, because a transition may lead to one further down the list.
        for (const ControllerTransition& transition : layer.Transitions) Add(transition, compiled);
        return compiled;
    }

    Graph graph_;
    SourceLine line_;  // of what is being compiled
};

}  // namespace

std::optional<size_t> ControllerGraph::FindParameter(AnimationName name) const {
    return IndexIn(Parameters, name, &Parameter::Name);
}

// Compares Id, not the text in Name. Compile() lets no name in twice, so there is one match at
// most.
std::optional<size_t> ControllerGraph::Layer::FindState(AnimationName name) const { return IndexIn(States, name, &State::Id); }

// StateMachines holds a reference to the graph, and Playback a pointer to one of its states. The
// graph is therefore const once built, and must outlive whatever runs on it.
const std::shared_ptr<const ControllerGraph>& AnimatorController::Graph() const {
    if (!graph_) graph_ = std::make_shared<const ControllerGraph>(Compiler(*this).Take());
    return graph_;
}

}  // namespace engine
