/*
 * Owns the scenes of one peer, moves objects between scenes and the silent template state, copies
 * and destroys them, and runs the hooks of a frame. Trees are mostly arranged without hooks first,
 * by Attach or Clone, and then Settle brings the hooks up to date. Destroy queues its target for
 * EndFrame while DestroyNow acts at once; either way the memory stays until FreeDead. Free
 * functions reach their stage through the per-peer `current` pointer, so a stage has to exist
 * before scene objects are used.
 */
#include "engine/scene/Stage.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Uptime.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectNames.h"
#include "engine/scene/StageInside.h"

#include <algorithm>
#include <cstdlib>

namespace engine {

namespace {

PerPeer<Stage*> current;

}  // namespace

Stage::Stage(StageMode mode) : inside_(std::make_unique<Inside>(mode)) {
    if (*current) {
        Log::Error("A second stage was made while the first one exists. Give it a Peer of its own.");
        std::abort();
    }
    *current = this;
    static uint32_t last = 0;
    id_ = ++last;
}

Stage::~Stage() {
    CheckPeer();
    // Hooks that run while objects go may make new scenes or templates, so this repeats until both
    // lists are empty. After ten rounds the mode turns to Editing, so that hooks can add nothing
    // more. Unlike UnloadAllScenesNow, this takes the kept scene too.
    for (int round = 0; !inside_->Scenes.empty() || !inside_->Templates.empty(); ++round) {
        if (round == Inside::MostRounds) inside_->Mode = StageMode::Editing;  // new ones stay silent from now on
        for (const auto& scene : inside_->Scenes) UnloadScene(*scene);
        inside_->DestroyDoomed(*this);
        inside_->Remove(std::vector(inside_->Templates.begin(), inside_->Templates.end()));
    }
    inside_->FreeDead();
    Assets::Clear();  // settings refer to templates, which are gone
    *current = nullptr;
}

Stage* Stage::FindCurrent() { return *current; }

Stage& Stage::Current() {
    Stage* stage = *current;
    if (!stage) {
        Log::Error("Scene objects are used while no stage exists");
        std::abort();
    }
    return *stage;
}

void Stage::CheckPeer() const {
#if CITY_CHECKS
    if (*current != this) throw std::logic_error(fmt::format("{} uses the stage of another peer", Peer::Current().Name()));
#endif
}

bool Stage::IsPlaying() const { return inside_->Mode == StageMode::Playing; }

void Stage::Play() {
    if (IsPlaying()) return;
    // Set first: Lives answers false in Editing, so no object would count as alive below.
    inside_->Mode = StageMode::Playing;
    std::vector<Scene*> edited;  // hooks may make further scenes
    for (const auto& scene : inside_->Scenes) edited.push_back(scene.get());
    inside_->MakePartsBelow(inside_->Templates);
    for (Scene* scene : edited) inside_->MakePartsBelow(scene->roots_);
    for (Scene* scene : edited) {
        const std::vector<SceneObject*> roots(scene->roots_.begin(), scene->roots_.end());
        OnSceneBuilt(*scene);
        inside_->Install(*scene, roots);
        inside_->Settle(roots, true);
    }
}

// Scenes

Scene& Stage::CreateScene(std::string name) {
    Scene& scene = *inside_->Scenes.emplace_back(std::make_unique<Scene>());
    scene.name_ = std::move(name);
    if (!inside_->Active) inside_->Active = &scene;
    return scene;
}

void Stage::UnloadScene(Scene& scene) {
    // The exchange makes a second call do nothing, so a scene is queued once however often it is
    // unloaded.
    if (!std::exchange(scene.leaving_, true)) inside_->Leaving.push_back(&scene);
}

void Stage::UnloadSceneNow(Scene& scene) {
    UnloadScene(scene);
    inside_->DestroyDoomed(*this);
    inside_->FreeDead();
}

void Stage::UnloadAllScenesNow() {
    // What a destruction hook creates lies in a new scene, which goes in the next round.
    for (int round = 0; round < Inside::MostRounds; ++round) {
        for (const auto& scene : inside_->Scenes) {
            if (scene.get() != inside_->Kept) UnloadScene(*scene);
        }
        inside_->DestroyDoomed(*this);
    }
    inside_->FreeDead();
}

std::span<const std::unique_ptr<Scene>> Stage::Scenes() const { return inside_->Scenes; }

// A leaving scene is passed over, since new objects would go with it. The first other scene that
// stays takes its place, though not the kept one, which would hold them for good. When `Untitled`
// is made, the assignment is needed because CreateScene sets Active just when it is null.
Scene& Stage::ActiveScene() {
    if (inside_->Active && !inside_->Active->leaving_) return *inside_->Active;
    for (const auto& scene : inside_->Scenes) {
        if (scene.get() != inside_->Kept && !scene->leaving_) return *(inside_->Active = scene.get());
    }
    return *(inside_->Active = &CreateScene("Untitled"));
}

void Stage::SetActiveScene(Scene& scene) { inside_->Active = &scene; }

void Stage::Keep(SceneObject& root) {
    if (!inside_->Kept) {
        // CreateScene makes its scene active when there is no active one. Putting the old value
        // back, null included, keeps new objects out of the kept scene.
        Scene* active = inside_->Active;
        inside_->Kept = &CreateScene("Kept");
        inside_->Active = active;
    }
    MoveToScene(root, *inside_->Kept);
}

void Stage::MoveToScene(SceneObject& root, Scene& scene) {
    root.SetParent(nullptr);
    if (root.scene_ == &scene || root.dying_) return;
    SceneObject* object = &root;
    // Read before Attach, which gives the tree a scene and so ends its being a template. A former
    // template still has its first hooks ahead, so Settle has to cover everything.
    const bool wakes = root.IsTemplate();
    inside_->Attach({&object, 1}, &scene);
    inside_->Settle({&object, 1}, wakes);
}

// Objects

SceneObject& Stage::Create(std::string name, SceneObject* parent) {
    CheckPeer();
    if (parent) parent->CheckPeer();
    auto* object = new SceneObject(ObjectNames::Take(std::move(name)));
    object->LinkTo(parent, parent ? parent->scene_ : &ActiveScene());
    object->activeInHierarchy_ = !parent || parent->activeInHierarchy_;
    // The parent may have been destroyed already. The object then goes at once, but its memory
    // lasts until the end of the frame, so the returned reference does not dangle before that.
    if (parent && parent->IsForgotten()) DestroyNow(object);
    return *object;
}

SceneObject& Stage::CreateTemplate(std::string name) {
    auto* object = new SceneObject(ObjectNames::Take(std::move(name)));
    object->LinkTo(nullptr, nullptr);
    return *object;
}

SceneObject& Stage::MakeTemplate(SceneObject& root) {
    if (root.dying_ || (root.IsTemplate() && !root.parent_)) return root;
    // Read while the parent still counts. For a root, local values are world values: a child at x
    // = 2 under an unturned, unscaled parent at x = 10 gets local x = 12 and stays in place.
    const Vec3 position = root.Position(), scale = root.Scale();
    const Quat rotation = root.Rotation();
    SceneObject* object = &root;
    inside_->Attach({&object, 1}, nullptr);
    root.SetPositionAndRotation(position, rotation);
    root.SetLocalScale(scale);
    inside_->Settle({&object, 1}, true);
    return root;
}

void Stage::Wake(Scene& scene, std::span<SceneObject* const> roots) {
    // A copy, because Build appends the roots that builders make; Install and Settle then treat
    // those together with the loaded ones.
    std::vector<SceneObject*> all(roots.begin(), roots.end());
    std::erase_if(all, [](const SceneObject* root) { return root->dying_; });
    inside_->Attach(all, &scene);
    inside_->Build(*this, scene, all);
    OnSceneBuilt(scene);
    inside_->Install(scene, all);
    inside_->Settle(all, true);
}

// Copied is filled while the first hooks of copies run. If A's copy copies A again in such a hook,
// A is on the list and this throws instead of recursing until the stack runs out. Outside those
// hooks, even a copy below its own original is allowed, since it is finished before it is linked.
void Stage::Inside::ExpectEnd(const SceneObject& original, const SceneObject* parent) const {
    if (Copied.empty()) return;
    const bool isInItself = parent && (parent == &original || parent->IsBelow(original));
    if (isInItself || std::ranges::count(Copied, &original) > 0) {
        throw std::runtime_error(
            fmt::format("'{}' would be copied without end, since its copies copy it again", original.Name()));
    }
}

// Works in two passes: the tree and its components first, field values afterwards, when each
// original has its counterpart and references can be redirected whichever way they point. No scene
// is set yet; Place does that.
SceneObject& Stage::Inside::Clone(const SceneObject& original) {
    original.CheckPeer();
    std::vector<std::pair<const Component*, Component*>> components;
    std::vector<std::pair<int, Object*>> counterparts;  // by the original's instance id
    const auto remember = [&](const Object& from, Object& to) { counterparts.emplace_back(from.InstanceId(), &to); };
    const auto build = [&](const auto& self, const SceneObject& from) -> SceneObject& {
        auto& to = *new SceneObject(ObjectNames::Take(from.name_));
        to.tag_ = from.tag_;
        to.layer_ = from.layer_;
        to.active_ = from.active_;
        to.localPosition_ = from.localPosition_;
        to.localRotation_ = from.localRotation_;
        to.localScale_ = from.localScale_;
        remember(from, to);
        to.components_.Reserve(from.components_.size());
        for (const Component* component : from.components_) {
            Component& copy = to.Attach(*component->type_);
            copy.enabled_ = component->enabled_;
            copy.hasParts_ = component->hasParts_;
            remember(*component, copy);
            components.emplace_back(component, &copy);
        }
        to.children_.Reserve(from.children_.size());
        for (const SceneObject* child : from.children_) self(self, *child).LinkTo(&to, nullptr);
        return to;
    };
    SceneObject& copy = build(build, original);

    std::ranges::sort(counterparts);
    const ReferenceMap map = [&](Object* target) {
        const int id = target ? target->InstanceId() : 0;
        const auto found = std::ranges::lower_bound(counterparts, id, {}, &std::pair<int, Object*>::first);
        // A target outside the copied tree is returned as it is, so a shared asset stays shared,
        // while a reference to a child leads to the copied child.
        return found != counterparts.end() && found->first == id ? found->second : target;
    };
    for (const auto& [from, to] : components) {
        for (const Field& field : from->type_->Fields()) {
            field.Type->Assign(field.In(to), field.In(from));
            if (field.Type->HasReferences()) field.Type->MapReferences(field.In(to), map);
        }
        to->OnPlaceChanged();
    }
    return copy;
}

SceneObject& Stage::Copy(const SceneObject& original, SceneObject* parent) {
    inside_->ExpectEnd(original, parent);
    return Place(inside_->Clone(original), original, parent);
}

Component& Stage::CopyOf(const Component& component, SceneObject* parent) {
    const SceneObject& original = component.Owner();
    inside_->ExpectEnd(original, parent);
    // Clone attaches components in the original's order, so the same index finds the counterpart:
    // the third component, index 2, is at index 2 in the copy.
    const auto index =
        std::find(original.components_.begin(), original.components_.end(), &component) - original.components_.begin();
    SceneObject& copy = inside_->Clone(original);
    // Found before any hook can change the copy.
    Component& counterpart = *copy.components_[index];
    Place(copy, original, parent);
    return counterpart;
}

SceneObject& Stage::Place(SceneObject& copy, const SceneObject& original, SceneObject* parent) {
    // A child's local values relate to a parent that the copy lacks, so world values replace them.
    // With a new parent the local values stay and apply below it.
    if (!parent && original.parent_) {
        copy.localPosition_ = original.Position();
        copy.localRotation_ = original.Rotation();
        copy.localScale_ = original.Scale();
    }
    Scene* scene = parent ? parent->scene_ : &ActiveScene();
    copy.LinkTo(parent, scene);
    copy.SetSceneBelow(scene);
    copy.PlaceChanged();
    SceneObject* object = &copy;
    // Marks the original while the copy's first hooks run, for ExpectEnd to see. Nested copies
    // push and pop in turn like a stack.
    inside_->Copied.push_back(&original);
    inside_->Settle({&object, 1}, true);
    inside_->Copied.pop_back();
    if (parent && parent->IsForgotten()) DestroyNow(object);
    return copy;
}

void Stage::DestroyUnborn(std::span<SceneObject* const> objects) {
    if (objects.empty()) return;
    // Sets the earlier dead aside, so that Dead holds just what Forget adds. With Dead = {a} and a
    // new b, b is deleted while {a} is put back to wait for FreeDead.
    std::vector<Object*> others = std::exchange(inside_->Dead, {});
    inside_->Forget(objects);
    for (Object* object : std::exchange(inside_->Dead, std::move(others))) delete object;
    ReleaseObjectSlots();
}

void Destroy(Object* target) {
    if (target) Stage::Current().inside_->Doomed.emplace_back(target);
}

void DestroyNow(Object* target) {
    if (!target) return;
    target->CheckPeer();
    Stage::Inside& stage = *Stage::Current().inside_;
    if (auto* object = dynamic_cast<SceneObject*>(target)) stage.Remove({&object, 1});
    else if (auto* component = dynamic_cast<Component*>(target)) stage.Remove(*component);
    else stage.Remove(*target);
}

// A frame

void Stage::BeginFrame(float realSeconds) {
    CheckPeer();
    Time.Advance(realSeconds);
    AdvanceUptime(realSeconds);
    RunFramePoint(FramePoint::Begin);
}

void Stage::RunSteps() {
    if (!IsPlaying()) return;
    inside_->RunStarts();
    RunGuarded("A listener to OnStepsBegin", [&] { OnStepsBegin(); });
    while (inside_->Steps.Next(Time.Now().Elapsed, Time.FixedStep)) {
        // Repeated for each step, so that start hooks that came due in the previous step run
        // before the next step hooks.
        inside_->RunStarts();
        inside_->RunHooks<HookStep, &Component::OnStep>();
        if (AfterStep) RunGuarded("The step of physics", [&] { AfterStep(Time.FixedStep); });
    }
    // With a step of 0.02, 0.05 elapsed and steps done up to 0.04, the share is 0.01 / 0.02 = 0.5.
    const float share = static_cast<float>(Time.Now().Elapsed - inside_->Steps.Elapsed()) / Time.FixedStep;
    RunGuarded("A listener to OnStepsEnd", [&] { OnStepsEnd(std::clamp(share, 0.0f, 1.0f)); });
}

void Stage::RunFrame() {
    inside_->RunStarts();
    inside_->RunHooks<HookFrame, &Component::OnFrame>();
    inside_->RunRoutines(false);
}

void Stage::RunLateFrame() {
    RunFramePoint(FramePoint::BeforeLateHooks);
    inside_->RunHooks<HookLateFrame, &Component::OnLateFrame>();
    RunFramePoint(FramePoint::AfterLateHooks);
}

void Stage::RunDrawing() {
    RunFramePoint(FramePoint::BeforeDrawing);
    RunGuarded("A listener to OnDrawing", [&] { OnDrawing(); });
}

void Stage::EndFrame() {
    inside_->RunRoutines(true);
    // After the routines, so what they destroy goes in this same frame. Freeing follows last,
    // since plain pointers to destroyed objects may be in use until then.
    inside_->DestroyDoomed(*this);
    inside_->FreeDead();
    RunFramePoint(FramePoint::End);
}

void Stage::Frame(float realSeconds) {
    BeginFrame(realSeconds);
    RunSteps();
    RunFrame();
    RunLateFrame();
    RunDrawing();
    EndFrame();
}

}  // namespace engine
