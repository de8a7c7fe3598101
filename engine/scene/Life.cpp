// When the hooks of components run.
#include "engine/base/CrashReport.h"
#include "engine/base/Guarded.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Injection.h"
#include "engine/scene/SceneBuilder.h"
#include "engine/scene/StageInside.h"

#include <algorithm>
#include <map>

namespace engine {

namespace {

template <void (Component::*Hook)()>
void Call(Component& component, std::string_view name) {
    const CrashNote note(component.Type().Name);
    GuardHook(component, name, [&] { (component.*Hook)(); });
}

// Components with one of these are walked in Ticks. They wait in Starts first, even without a
// start hook, as RunHooks asks for started_.
constexpr uint32_t FrameHooks = HookStep | HookFrame | HookLateFrame;

void SortByOrder(std::vector<Component*>& components) {
    const auto before = [](const Component* a, const Component* b) { return a->Type().Order < b->Type().Order; };
    if (!std::is_sorted(components.begin(), components.end(), before)) {
        std::stable_sort(components.begin(), components.end(), before);
    }
}

}  // namespace

// What fails in the same way in every frame is said once.
void ReportFailedHook(const Component& component, std::string_view hook) {
    static PerPeer<std::map<std::pair<int, std::string>, std::string>> reported;  // the last one of each component and hook
    const auto report = [&](std::string_view why) {
        std::string line = fmt::format("{}: {}.{} failed: {}", component.Name(), component.Type().Name, hook, why);
        std::string& last = (*reported)[{component.InstanceId(), std::string(hook)}];
        // A hook that fails with the same text in 100 frames gives one line. The texts A, B, A
        // give three, as only the last one is kept.
        if (line != last) Log::Error("{}", line);
        last = std::move(line);
    };
    // Rethrows to get at the exception's type, so this may be called only while one is being
    // handled, as in GuardHook.
    try {
        throw;
    } catch (const std::exception& error) {
        report(error.what());
    } catch (...) {
        report("unknown exception");
    }
}

// Works out who is active below the roots, then runs the hooks that follow from it. The walk is
// over before the first hook, since hooks may change the lists of children and components that it
// goes through. Outside of play mode only the activity is brought up to date.
void Stage::Inside::Settle(std::span<SceneObject* const> roots, bool everything) {
    std::vector<Component*> affected, asking;
    const auto spread = [&](const auto& self, SceneObject& object) -> void {
        const bool active = object.active_ && !object.dying_ && (!object.parent_ || object.parent_->activeInHierarchy_);
        // What is below depends on this object's state, so an unchanged object ends the descent
        // unless `everything` is asked for.
        if (active == object.activeInHierarchy_ && !everything) return;
        object.activeInHierarchy_ = active;
        for (Component* component : object.components_) {
            object.ReportActivity(*component);
            if (component->type_->Hooks || component->hasRoutines_) affected.push_back(component);
            if (component->type_->Inject && !component->injected_) asking.push_back(component);
        }
        for (SceneObject* child : object.children_) self(self, *child);
    };
    for (SceneObject* root : roots) spread(spread, *root);
    if (Mode != StageMode::Playing) return;
    for (Component* component : asking) Inject(*component);
    SortByOrder(affected);
    for (Component* component : affected) Settle(*component);
}

// Brings one component to the state that its flags ask for: OnCreate once, when it first lives,
// even if it is disabled itself, then OnEnable or OnDisable as it begins or stops running. Each
// flag is set before its hook, so a hook that leads back here does not run a second time.
void Stage::Inside::Settle(Component& component) {
    const uint32_t hooks = component.type_->Hooks;
    const auto lives = [&] { return !component.dying_ && Lives(*component.owner_); };

    if (!component.created_ && lives()) {
        component.created_ = true;
        if (hooks & HookCreate) Call<&Component::OnCreate>(component, "OnCreate");
    }
    // Asked anew after each hook: it may have switched or destroyed anything.
    const bool runs = component.enabled_ && lives();
    if (runs && !component.running_) {
        component.running_ = true;
        // OnStart waits for RunStarts. A component that is disabled and enabled again before that
        // is queued twice; started_ makes the second entry pass without effect.
        if (!component.started_ && hooks & (HookStart | FrameHooks)) Starts.push_back(&component);
        if (!component.listed_ && hooks & FrameHooks) {
            component.listed_ = true;
            // Only an Order below that of the last one breaks the sorting: 5 after 10 does, 10
            // after 10 does not. Sorting is left to RunHooks, because this may be called from a
            // hook during its walk over Ticks.
            if (!Ticks.empty() && component.type_->Order < Ticks.back()->type_->Order) TicksSorted = false;
            Ticks.push_back(&component);
        }
        if (hooks & HookEnable) Call<&Component::OnEnable>(component, "OnEnable");
    } else if (!runs && component.running_) {
        component.running_ = false;
        TicksStale |= component.listed_;
        if (hooks & HookDisable) Call<&Component::OnDisable>(component, "OnDisable");
    }
    // lives() does not ask for enabled_, so routines go on in a component that is merely disabled.
    if (component.hasRoutines_ && !lives()) StopRoutines(component);
}

// Runs the builders of newly added roots. `roots` must be the last ones in scene.roots_: with 5
// there and 2 given, the first 3 count as awake. On return `roots` holds all roots but those, also
// the ones that listeners and builders added.
void Stage::Inside::Build(Stage& stage, Scene& scene, std::vector<SceneObject*>& roots) {
    // The scene may have had objects before these came.
    const std::vector<SceneObject*> awake(scene.roots_.begin(), scene.roots_.end() - std::ssize(roots));
    const auto findSleeping = [&] {
        roots.assign(scene.roots_.begin(), scene.roots_.end());
        std::erase_if(roots, [&](const SceneObject* root) { return std::ranges::find(awake, root) != awake.end(); });
    };
    const Silence silence(*this);
    Scene* const active = std::exchange(Active, &scene);
    Scene* const outer = std::exchange(Building, &scene);

    RunGuarded("A listener to OnSceneBuilding", [&] { stage.OnSceneBuilding(scene); });
    findSleeping();
    std::vector<Component*> builders;
    for (const SceneObject* root : roots)
        std::ranges::copy(root->GetAllInChildren<SceneBuilder>(), std::back_inserter(builders));
    SortByOrder(builders);
    for (Component* builder : builders) {
        if (builder->dying_ || !builder->enabled_) continue;
        scene.isBuilt_ = true;
        GuardHook(*builder, "BuildScene", [&] { static_cast<SceneBuilder*>(builder)->BuildScene(); });
    }
    findSleeping();

    // The former values come back, so a build inside of another leaves the outer one in place.
    Active = active;
    Building = outer;
}

// All installers are collected before the first one runs, inactive ones too. They run by Order and
// the last binding counts, so a higher Order overrides a lower one.
void Stage::Inside::Install(Scene& scene, std::span<SceneObject* const> roots) {
    if (Mode != StageMode::Playing) return;
    std::vector<Component*> installers;
    for (const SceneObject* root : roots) {
        for (Component* component : root->GetAllInChildren<Component>(true))
            if (As(*component, CastOf<Installer>())) installers.push_back(component);
    }
    SortByOrder(installers);
    for (Component* component : installers) {
        auto* installer = static_cast<Installer*>(As(*component, CastOf<Installer>()));
        GuardHook(*component, "InstallBindings", [&] { installer->InstallBindings(scene.GetServices()); });
    }
}

void Stage::Inside::Inject(Component& component) {
    if (component.injected_ || !component.type_->Inject || !component.owner_->scene_ || Mode != StageMode::Playing) return;
    // Set before the call: when a service is missing or the method throws, it is not tried again.
    // A component without a scene returns above and can still be injected later.
    component.injected_ = true;
    GuardHook(component, "Inject", [&] { component.type_->Inject(component, component.owner_->scene_->GetServices()); });
}

bool Stage::Inside::MakeParts(Component& component) {
    if (!component.type_->MakeParts || component.hasParts_ || (Mode != StageMode::Playing && !HoldsHooks)) return false;
    component.hasParts_ = true;
    const Silence silence(*this);
    GuardHook(component, "MakeParts", [&] { component.type_->MakeParts(component); });
    return true;
}

void Stage::Inside::MakePartsBelow(const PointerList<SceneObject>& roots) {
    for (const SceneObject* root : std::vector(roots.begin(), roots.end())) {
        for (Component* component : root->GetAllInChildren<Component>(true)) MakeParts(*component);
    }
}

void Stage::Inside::Attach(std::span<SceneObject* const> roots, Scene* scene) {
    Unlink(roots);
    for (SceneObject* root : roots) {
        root->LinkTo(nullptr, scene);
        root->SetSceneBelow(scene);
        root->PlaceChanged();
    }
}

// Siblings are taken out of their list together, or thousands of them would take their time.
void Stage::Inside::Unlink(std::span<SceneObject* const> objects) {
    if (objects.size() == 1) return objects[0]->Unlink();
    std::vector<PointerList<SceneObject>*> lists;
    for (const SceneObject* object : objects) {
        PointerList<SceneObject>& siblings = object->Siblings();
        siblings[object->SiblingIndex()] = nullptr;
        if (lists.empty() || lists.back() != &siblings) lists.push_back(&siblings);
    }
    std::ranges::sort(lists);
    lists.erase(std::unique(lists.begin(), lists.end()), lists.end());
    for (auto* list : lists) list->Remove(nullptr);
}

// Ends objects with all that is below them: first the last hooks, then out of the tree, and
// deletion in FreeDead. Objects that are dying already are skipped, so a hook may destroy its own
// object again.
void Stage::Inside::Remove(std::span<SceneObject* const> objects) {
    std::vector<SceneObject*> leaving;
    for (SceneObject* object : objects) {
        if (object->dying_) continue;
        object->dying_ = true;
        leaving.push_back(object);
    }
    if (leaving.empty()) return;

    std::vector<Component*> ended;
    // Each further round handles what hooks brought in meanwhile, until nobody is left who needs a
    // last hook. The limit stops hooks that keep bringing more; what is still there after it goes
    // without last hooks.
    for (int round = 0; round < MostRounds && RunLastHooks(leaving, ended);) ++round;
    for (Component* component : ended) {
        // Its object was saved: a hook took it out of the tree.
        if (!component->owner_->IsLeaving()) Detach(*component);
    }
    Forget(leaving);
}

// Takes them out of the scene, after their last hooks.
void Stage::Inside::Forget(std::span<SceneObject* const> leaving) {
    Unlink(leaving);
    const auto forget = [&](const auto& self, SceneObject& object) -> void {
        object.dying_ = true;
        object.activeInHierarchy_ = false;
        object.scene_ = nullptr;
        object.Forget();
        for (Component* component : object.components_) Forget(*component);
        for (SceneObject* child : object.children_) self(self, *child);
    };
    for (SceneObject* object : leaving) {
        object->parent_ = nullptr;
        forget(forget, *object);
        Dead.push_back(object);
    }
}

// Disable and destruction hooks of all below. False when there were none: hooks may bring further objects into the tree.
bool Stage::Inside::RunLastHooks(std::span<SceneObject* const> leaving, std::vector<Component*>& ended) {
    std::vector<Component*> below;
    const auto switchOff = [&](const auto& self, SceneObject& object) -> void {
        object.activeInHierarchy_ = false;
        for (Component* component : object.components_) {
            object.ReportActivity(*component);
            const bool hears = component->created_ && component->type_->Hooks;
            if (hears || component->hasRoutines_) below.push_back(component);
        }
        for (SceneObject* child : object.children_) self(self, *child);
    };
    for (SceneObject* object : leaving) switchOff(switchOff, *object);
    SortByOrder(below);
    for (Component* component : below) Settle(*component);
    for (Component* component : below) {
        // A hook may have moved its object out of the leaving tree. The component is not ended
        // then.
        if (!component->owner_->IsLeaving()) continue;
        End(*component);
        ended.push_back(component);
    }
    return !below.empty();
}

// dying_ comes first: a hook that removes the component again returns at once, and Settle sees
// that it no longer lives and runs OnDisable, before End runs OnDestroy.
void Stage::Inside::Remove(Component& component) {
    if (component.dying_) return;
    component.dying_ = true;
    component.owner_->ReportActivity(component);
    Settle(component);
    End(component);
    Detach(component);
}

// created_ pairs the hooks: a component that was never created gets no OnDestroy, and no other
// gets it twice.
void Stage::Inside::End(Component& component) {
    component.dying_ = true;
    if (!component.created_) return;
    component.created_ = false;
    if (component.type_->Hooks & HookDestroy) Call<&Component::OnDestroy>(component, "OnDestroy");
}

// Does nothing when the component has left its object already, so it is not listed for deletion
// twice.
void Stage::Inside::Detach(Component& component) {
    if (!component.owner_->components_.Remove(&component)) return;
    Forget(component);
    DeadComponents.push_back(&component);
}

void Stage::Inside::Enlist(Component& component) {
    std::vector<Component*>& living = *component.type_->Living;
    if (living.empty()) LivingTypes.push_back(component.type_);
    component.livingIndex_ = static_cast<uint32_t>(living.size());
    living.push_back(&component);
    ++LivingComponents;
}

void Stage::Inside::Forget(Component& component) {
    if (component.hasRoutines_) StopRoutines(component);
    component.dying_ = true;
    component.running_ = false;
    component.owner_->ReportActivity(component);
    TicksStale |= component.listed_;
    component.Object::Forget();
    // Nothing is left to do when it went with its object, from inside its own destruction hook.
    if (component.livingIndex_ == Component::NotLiving) return;
    std::vector<Component*>& living = *component.type_->Living;
    --LivingComponents;
    // The last one takes the free place: when number 1 of 4 leaves, number 3 moves to 1. If the
    // component is the last one itself, the order of these lines still leaves it NotLiving.
    living.back()->livingIndex_ = component.livingIndex_;
    living[component.livingIndex_] = living.back();
    component.livingIndex_ = Component::NotLiving;
    living.pop_back();
    if (living.empty()) std::erase(LivingTypes, component.type_);
    // Of the millions that a city is baked from, hardly any stay.
    if (living.size() < living.capacity() / 4) living.shrink_to_fit();
}

void Stage::Inside::Remove(Object& asset) {
    if (std::find(Dead.begin(), Dead.end(), &asset) != Dead.end()) return;
    asset.Forget();
    Dead.push_back(&asset);
}

// Starts those that Settle has queued, batch by batch, until OnStart brings no new ones. A
// component that has stopped running is dropped here; Settle queues it again when it runs, as
// started_ is still false.
void Stage::Inside::RunStarts() {
    while (!Starts.empty()) {
        std::vector<Component*> due = std::exchange(Starts, {});
        SortByOrder(due);
        for (Component* component : due) {
            if (!component->running_ || component->started_) continue;
            // Set also without a start hook, since RunHooks waits for it, and before the call, so
            // that a failed OnStart is not repeated.
            component->started_ = true;
            if (component->type_->Hooks & HookStart) Call<&Component::OnStart>(*component, "OnStart");
        }
    }
}

template <Hook Which, void (Component::*Hook)()>
void Stage::Inside::RunHooks() {
    constexpr std::string_view name = Which == HookStep ? "OnStep" : Which == HookFrame ? "OnFrame" : "OnLateFrame";
    if (!TicksSorted) SortByOrder(Ticks);
    TicksSorted = true;
    // Who comes during the walk has its first turn in the next frame, after its start hook.
    const size_t count = Ticks.size();
    // By index, as hooks may add to Ticks and move its storage. Stopped components stay in the
    // list until FreeDead and are passed over.
    for (size_t i = 0; i < count; ++i) {
        Component& component = *Ticks[i];
        if (component.running_ && component.started_ && component.type_->Hooks & Which) Call<Hook>(component, name);
    }
}
template void Stage::Inside::RunHooks<HookStep, &Component::OnStep>();
template void Stage::Inside::RunHooks<HookFrame, &Component::OnFrame>();
template void Stage::Inside::RunHooks<HookLateFrame, &Component::OnLateFrame>();

// Repeats because last hooks may doom further objects or scenes. The lists are swapped out first,
// so additions go to fresh ones. Scene objects go into one Remove together, so that the Order of
// their hooks counts across all of them.
void Stage::Inside::DestroyDoomed(Stage& stage) {
    while (!Doomed.empty() || !Leaving.empty()) {
        const auto doomed = std::exchange(Doomed, {});
        std::vector<SceneObject*> objects;
        for (const Ref<Object>& target : doomed) {
            if (auto* object = dynamic_cast<SceneObject*>(target.Get())) objects.push_back(object);
            else DestroyNow(target.Get());
        }
        Remove(objects);

        for (Scene* scene : std::exchange(Leaving, {})) {
            RunGuarded("A listener to OnSceneUnloading", [&] { stage.OnSceneUnloading(*scene); });
            if (Active == scene) Active = nullptr;
            if (Kept == scene) Kept = nullptr;
            // A hook may save an object from a dying parent by putting it at the root.
            while (!scene->roots_.empty()) Remove(std::vector(scene->roots_.begin(), scene->roots_.end()));
            for (const Ref<SettingsAsset>& asset : scene->builtAssets_) {
                if (asset && asset->Path().empty()) Remove(*asset);
            }
            // Kept until FreeDead has deleted the components, whose destructors may still use
            // their services.
            DeadServices.push_back(scene->services_);
            std::erase_if(Scenes, [scene](const auto& present) { return present.get() == scene; });
        }
    }
}

// Deletes what was removed since the last call. Starts and Ticks hold plain pointers, so stopped
// components are taken out of them first. It must not run from a hook or during a walk over Ticks,
// as it frees components and shortens that list.
void Stage::Inside::FreeDead() {
    std::erase_if(Starts, [](const Component* component) { return !component->running_ || component->started_; });
    if (TicksStale) {
        std::erase_if(Ticks, [](Component* component) {
            // listed_ has to go with the entry, or Settle would not list the component when it
            // runs again.
            if (!component->running_) component->listed_ = false;
            return !component->running_;
        });
        TicksStale = false;
    }
    // Components first: their destructors may still look at the object.
    while (!DeadComponents.empty() || !Dead.empty()) {
        for (Component* component : std::exchange(DeadComponents, {})) delete component;
        for (Object* object : std::exchange(Dead, {})) delete object;
    }
    ReleaseObjectSlots();
    DeadServices.clear();
}

}  // namespace engine
