#pragma once

// Private to the room.
#include "engine/scene/Fields.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Stage.h"

namespace engine {

// Freeing is deferred: a destroyed object keeps its memory until the end of the frame. So plain pointers in lists and on the
// stack never dangle within a frame, and checking the flags is enough.
struct Stage::Inside {
    // Hooks may make new objects while theirs go. Some time it must end.
    static constexpr int MostRounds = 10;

    explicit Inside(StageMode mode) : Mode(mode) {}

    StageMode Mode;
    std::vector<std::unique_ptr<Scene>> Scenes;
    std::vector<Scene*> Leaving;  // unloaded at the end of the frame
    Scene* Active = nullptr;
    Scene* Kept = nullptr;
    Scene* Building = nullptr;  // its builders are running
    bool HoldsHooks = false;    // it plays, and behaves as an editing stage only while something is being built
    PointerList<SceneObject> Templates;
    FixedSteps Steps;
    std::shared_ptr<Services> Bound;  // made on first use

    // While it lives no hook runs, so that none sees a half-built tree.
    class Silence {
    public:
        explicit Silence(Inside& stage) : stage_(stage), mode_(stage.Mode), heldHooks_(stage.HoldsHooks) {
            stage.HoldsHooks |= mode_ == StageMode::Playing;
            stage.Mode = StageMode::Editing;
        }
        ~Silence() {
            stage_.Mode = mode_;
            stage_.HoldsHooks = heldHooks_;
        }
        Silence(const Silence&) = delete;

    private:
        Inside& stage_;
        StageMode mode_;
        bool heldHooks_;
    };

    // Life. Each brings hooks up to date with flags that have already changed.
    bool Lives(const SceneObject& object) const {
        return Mode == StageMode::Playing && object.activeInHierarchy_ && object.scene_;
    }
    void Settle(std::span<SceneObject* const> roots, bool everything = false);
    void Settle(Component& component);
    void Build(Stage& stage, Scene& scene, std::vector<SceneObject*>& roots);  // appends the roots that builders make
    void Install(Scene& scene, std::span<SceneObject* const> roots);
    void Inject(Component& component);
    bool MakeParts(Component& component);  // runs no hooks; false when there was nothing to make
    void MakePartsBelow(const PointerList<SceneObject>& roots);
    void Attach(std::span<SceneObject* const> roots, Scene* scene);  // runs no hooks
    static void Unlink(std::span<SceneObject* const> objects);
    void Remove(std::span<SceneObject* const> objects);
    void Forget(std::span<SceneObject* const> leaving);
    void Remove(Component& component);
    void Remove(Object& asset);
    bool RunLastHooks(std::span<SceneObject* const> leaving, std::vector<Component*>& ended);
    void End(Component& component);
    void Detach(Component& component);
    void Enlist(Component& component);
    void Forget(Component& component);

    void RunStarts();
    template <Hook Which, void (Component::*Call)()>
    void RunHooks();
    void RunRoutines(bool endOfFrame);
    void StopRoutines(Component& component);
    void DestroyDoomed(Stage& stage);
    void FreeDead();

    std::vector<Component*> Starts;  // due start hooks
    std::vector<Component*> Ticks;   // all that have step, frame or late hooks
    bool TicksSorted = true;
    bool TicksStale = false;
    std::vector<std::shared_ptr<RoutineState>> Routines;  // in the order in which they were started
    std::unordered_map<const Component*, std::vector<std::shared_ptr<RoutineState>>> RoutinesOf;
    std::vector<Ref<Object>> Doomed;  // destroyed at the end of the frame
    std::vector<Component*> DeadComponents;
    std::vector<Object*> Dead;
    std::vector<std::shared_ptr<Services>> DeadServices;
    std::vector<const SceneObject*> Copied;  // the originals whose copies are having their first hooks

    std::vector<const TypeInfo*> LivingTypes;  // those of which TypeInfo::Living lists any, in no order
    size_t LivingComponents = 0;

    bool CollectFinds(const SceneObject& top, const ComponentCast& kind, bool includeInactive, std::vector<void*>& found);
    bool MarkFinds(const ComponentCast& kind, bool includeInactive);
    static void CollectMarked(std::span<SceneObject* const> objects, const ComponentCast& kind, std::vector<void*>& found);

    // Throws when a copy would make the same one again.
    void ExpectEnd(const SceneObject& original, const SceneObject* parent) const;
    SceneObject& Clone(const SceneObject& original);  // a template; its root is linked nowhere
};

// Once very many objects have gone, gives back the memory in which only free slots lie.
void ReleaseObjectSlots();

// The component as what was asked for, or null.
void* As(Component& component, const ComponentCast& kind);

}  // namespace engine
