/*
 * Once a frame, poses the objects below each animator that is active and, if it rests unseen, in
 * some camera's sight. The work has three steps: Prepare binds objects on the calling thread,
 * Animate runs on the workers and only moves silently, and Finish reports the moves, bends limbs
 * and delivers events back on the calling thread. Set, Get, Play and Prepare go through Running,
 * which makes the inner state on first use and drops it when the controller's graph is another.
 * Hooks can run wherever objects are reported or unbound, so the code looks at inside_ again after
 * such places.
 */
#include "engine/animation/Animator.h"

#include "engine/animation/animator/DrivenObjects.h"
#include "engine/base/FramePoints.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/ViewVolume.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(Animator) {
    field("controller", &Animator::controller);
    field("stride", &Animator::stride)
        .Range(0.01, 100)
        .Help("How large the body is beside the one that the walks were made for");
    field("restsUnseen", &Animator::restsUnseen).Help("Time stands still for it while no camera sees it");
    field("radius", &Animator::radius).Range(0, 1000).Unit("m").ShowIf("restsUnseen");
    field("applyRootMotion", &Animator::applyRootMotion).Help("Only kept: no clip moves its object");
}

// The running state for one graph. Machines keeps a reference into Graph, so Graph has to be
// declared, and thereby made, before it.
struct Animator::Inside {
    explicit Inside(std::shared_ptr<const ControllerGraph> graph) : Graph(std::move(graph)), Machines(*Graph) {}
    bool HasLayer(int layer) const { return layer >= 0 && layer < std::ssize(Machines.Layers); }

    // The objects go back to how they were found, so that the next binding does not take a pose for their rest.
    void Unbind() {
        if (!Objects) return;
        Objects->MixNothing();
        Objects->MoveSilently();
        // Objects is emptied before Finish runs its hooks, so that they find nothing bound. The
        // pointer taken out keeps the old binding alive until Finish returns.
        std::exchange(Objects, nullptr)->Finish();
    }

    std::shared_ptr<const ControllerGraph> Graph;
    StateMachines Machines;
    // From the first frame on, by when its creator has put all below it. Shared, since what it activates may rebind it.
    std::shared_ptr<DrivenObjects> Objects;
};

Animator::Animator() = default;
Animator::~Animator() = default;

Animator::Inside* Animator::Running() const {
    const AnimatorController* wanted = controller.Get();
    // The old state leaves inside_ before it is unbound, since hooks run by Unbind may come back
    // into this method.
    if (inside_ && (!wanted || wanted->Graph() != inside_->Graph)) std::exchange(inside_, nullptr)->Unbind();
    if (wanted && !inside_) inside_ = std::make_unique<Inside>(wanted->Graph());
    // Taken over at every call, so a changed stride counts from the next one. The lower bound
    // keeps clip lengths, which are multiplied by it and later divided by, above 0.
    if (inside_) inside_->Machines.Stride = std::max(0.01f, stride);
    return inside_.get();
}

// Parameters and states are reset only when the object itself went inactive. Switching off just
// the component keeps them, and the bound objects stay bound either way.
void Animator::OnDisable() {
    if (inside_ && !Owner().IsActiveInHierarchy()) inside_->Machines.StartOver();
}

// A name that the graph lacks and a value that is NaN or infinite are ignored without a word.
void Animator::Set(AnimationName name, double value) {
    Inside* inside = Running();
    const auto index = inside ? inside->Graph->FindParameter(name) : std::nullopt;
    if (index && std::isfinite(value)) inside->Machines.Parameters[*index] = value;
}

double Animator::Get(AnimationName name) const {
    const Inside* inside = Running();
    const auto index = inside ? inside->Graph->FindParameter(name) : std::nullopt;
    return index ? inside->Machines.Parameters[*index] : 0;
}

// Clamped first, because a cast of a double outside the range of int is undefined. The cast cuts
// toward zero: 2.9 gives 2 and -2.9 gives -2.
int Animator::GetInteger(AnimationName name) const { return static_cast<int>(std::clamp<double>(Get(name), INT_MIN, INT_MAX)); }

void Animator::SetLayerWeight(int layer, float weight) {
    Inside* inside = Running();
    // The comparison comes first so that NaN ends as 0 as well.
    if (inside && inside->HasLayer(layer)) inside->Machines.Layers[layer].Weight = weight > 0 ? std::min(weight, 1.0f) : 0;
}

AnimatorStateInfo Animator::CurrentState(int layer) const {
    const Inside* inside = Running();
    return inside && inside->HasLayer(layer) ? inside->Machines.Current(layer) : AnimatorStateInfo();
}

// The first layer that has the state takes it, or only start.Layer if that is given. A state that
// already plays goes on undisturbed unless a start time is given; the answer is true in both
// cases.
bool Animator::Play(AnimationName name, const StateStart& start) {
    Inside* inside = Running();
    for (int layer = 0; inside && inside->HasLayer(layer); ++layer) {
        const auto state = inside->Graph->Layers[layer].FindState(name);
        if (!state || start.Layer.value_or(layer) != layer) continue;
        const float time = start.NormalizedTime.value_or(0);
        if (start.NormalizedTime || !inside->Machines.Current(layer).IsName(name))
            inside->Machines.Enter(layer, *state, start.Fade, std::isfinite(time) ? time : 0);
        return true;
    }
    return false;
}

// Only the objects are let go. States, clocks and parameters stay, and the next Prepare looks up
// the objects again and reads their rest anew.
void Animator::Rebind() {
    if (inside_) inside_->Unbind();
}

void Animator::Advance(float seconds) {
    if (!Prepare()) return;
    Animate(seconds);
    Finish();
}

bool Animator::Prepare() {
    Inside* inside = Running();
    // Binding waits until here, so that a Set or Play before the first frame does not yet look for
    // objects.
    if (inside && !inside->Objects) inside->Objects = std::make_shared<DrivenObjects>(*inside->Graph, Owner());
    return inside != nullptr;
}

void Animator::Animate(float seconds) {
    // The order matters: Advance settles the clocks and weights that Mix reads, and Mix makes the
    // pose that MoveSilently writes.
    inside_->Machines.Advance(seconds);
    inside_->Objects->Mix(inside_->Machines);
    inside_->Objects->MoveSilently();
}

// Hooks run in here, its own and those of the animators before it, and they may do anything to it.
void Animator::Finish() {
    // The local copy keeps the binding alive while hooks run, even if one of them rebinds or
    // changes the controller.
    if (const auto objects = inside_ ? inside_->Objects : nullptr) objects->Finish();
    ReachGoals();
    if (inside_ && !inside_->Machines.Events.empty()) DeliverEvents();
}

// The right hand comes before the left, whose target may hang on it.
void Animator::ReachGoals() {
    for (const Limb limb : {Limb::LeftFoot, Limb::RightFoot, Limb::RightHand, Limb::LeftHand}) {
        // Written as a negation so that a weight of NaN is passed over like 0.
        if (!(Goal(limb).Weight > 0) || !inside_ || !inside_->Objects) continue;
        if (SceneObject* end = inside_->Objects->End(limb)) Reach(limb, *end, Goal(limb));
    }
}

void Animator::DeliverEvents() {
    const auto names = inside_->Graph;  // the events point into it
    // Taken out before a listener runs, since a listener may advance this animator again, which
    // fills and delivers a list of its own.
    const std::vector<AnimationEvent> events = std::exchange(inside_->Machines.Events, {});
    const std::vector<AnimationListener*> found = Owner().GetAll<AnimationListener>();
    // Refs instead of pointers, since one listener may destroy another. The test before each call
    // leaves out those that are gone.
    const std::vector<Ref<AnimationListener>> listeners(found.begin(), found.end());
    for (const AnimationEvent& event : events) {
        for (const Ref<AnimationListener>& listener : listeners) {
            // Caught for each call, so that one failing listener does not keep the event from the
            // others.
            try {
                if (listener) listener->OnAnimationEvent(event);
            } catch (const std::exception& error) {
                Log::Error("{}: the animation event {} failed: {}", Name(), event.Name, error.what());
            }
        }
    }
}

namespace {

struct CameraSight {
    ViewVolume Volume;
    uint32_t Layers;
};

std::vector<CameraSight> SightsOn(const Stage& stage) {
    std::vector<SceneCamera*> cameras = SceneCamera::WithTarget(stage);
    if (SceneCamera* main = SceneCamera::Main(stage)) cameras.push_back(main);
    std::vector<CameraSight> sights;
    for (const SceneCamera* camera : cameras)
        sights.push_back({ViewVolume(camera->View().ViewProjection()), camera->cullingMask});
    return sights;
}

// Judged by the owner's position and the radius, not by where the bones are. A body that reaches
// beyond its radius can rest while part of it is in view.
bool IsSeen(const Animator& animator, std::span<const CameraSight> sights) {
    const SceneObject& object = animator.Owner();
    return std::ranges::any_of(sights, [&](const CameraSight& sight) {
        return HasLayer(sight.Layers, object.Layer()) && sight.Volume.Touches(object.Position(), animator.radius);
    });
}

}  // namespace

void AdvanceAnimators() {
    constexpr size_t Grain = 16;
    const Stage& stage = Stage::Current();
    const std::vector<Component*> living = *TypeInfo::Of<Animator>().Living;
    if (living.empty() || !stage.IsPlaying()) return;

    const std::vector<CameraSight> sights = SightsOn(stage);
    // Refs, because preparing a later animator may unbind its old objects, and the hooks of that
    // may destroy one already listed.
    std::vector<Ref<Animator>> due;
    for (Component* component : living) {
        auto& animator = static_cast<Animator&>(*component);
        if (!animator.IsActiveAndEnabled() || animator.Owner().IsTemplate()) continue;
        // Sight is tested before Prepare, so an animator that rests from the start is not even
        // bound.
        if ((!animator.restsUnseen || IsSeen(animator, sights)) && animator.Prepare()) due.emplace_back(animator);
    }
    const float seconds = stage.Time.Now().Delta;
    // The number of parts is rounded up: 33 animators give (33 + 15) / 16 = 3 parts, of 16, 16 and
    // 1.
    Workers::Shared().Run(static_cast<int>((due.size() + Grain - 1) / Grain), [&](int part) {
        for (size_t i = part * Grain; i < std::min((part + 1) * Grain, due.size()); ++i) {
            // Whoever lost its binding to a hook since Prepare is left out, since binding is not
            // work for a worker.
            if (Animator* animator = due[i].Get(); animator && animator->inside_ && animator->inside_->Objects)
                animator->Animate(seconds);
        }
    });
    // One after the other, once all are posed. A hook of one may destroy the next, hence the test.
    for (const Ref<Animator>& animator : due) {
        if (animator) animator->Finish();
    }
}
AT_FRAME_POINT(BeforeLateHooks, 0, AdvanceAnimators);

}  // namespace engine
