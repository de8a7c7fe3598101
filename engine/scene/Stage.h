#pragma once

#include "engine/base/Clock.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Services;
class SettingsAsset;

// A tree of objects that was loaded, or made, together and goes together.
class Scene {
public:
    const std::string& Name() const { return name_; }
    std::span<SceneObject* const> Roots() const { return roots_; }
    // What its components are given; what is not bound here comes from the stage's. See Injection.h.
    Services& GetServices();

private:
    friend class Stage;
    friend class SceneObject;
    friend class Assets;
    std::string name_;
    bool isBuilt_ = false;  // a SceneBuilder has added to it
    std::vector<Ref<SettingsAsset>> builtAssets_;
    bool leaving_ = false;                // unloaded at the end of the frame
    std::shared_ptr<Services> services_;  // made on first use
    PointerList<SceneObject> roots_;
};

enum class StageMode : uint8_t {
    Playing,  // hooks and routines run
    Editing,  // a tool at work: objects exist and answer, nothing runs by itself
};

// Holds the loaded scenes and runs their hooks frame by frame. Each peer has one stage at a time; tests make their own.
class Stage {
public:
    explicit Stage(StageMode mode = StageMode::Playing);
    ~Stage();
    Stage(const Stage&) = delete;
    static Stage& Current();
    static Stage* FindCurrent();  // null while there is none

    uint32_t Id() const { return id_; }  // no two stages of a process have the same
    bool IsPlaying() const;
    // What a tool has made comes to life, all of it together, as if it had just been loaded. There is no way back.
    void Play();
    Clock Time;
    Services& GetServices();  // for all scenes

    // The first scene made or loaded receives new objects until another is made the active one.
    Scene& CreateScene(std::string name);
    // From content/<path>.scene. Every object and reference exists before the first hook runs. Null when there is no such file.
    Scene* LoadScene(std::string_view path);
    // Reads a scene's file into the scene of `parent`, below that object. The file's builders do not run. False when there is
    // no such file.
    bool LoadBelow(std::string_view path, SceneObject& parent);
    // False, after a log line, when nothing was written: a scene that was built while it loaded is not saved, nor one
    // whose screens have made their elements.
    bool SaveScene(const Scene& scene, std::string_view path) const;
    void UnloadScene(Scene& scene);  // at the end of the frame
    // Only where no hook runs, as between two frames. The game changes its scenes through Scenes.h.
    void UnloadSceneNow(Scene& scene);
    void UnloadAllScenesNow();  // kept objects stay
    std::span<const std::unique_ptr<Scene>> Scenes() const;
    Scene& ActiveScene();
    void SetActiveScene(Scene& scene);
    // The objects and references of a scene's file exist, and its builders are about to run (see SceneBuilder.h). What a
    // listener adds is as silent as what they add.
    Event<Scene&> OnSceneBuilding;
    // After all objects and references of a loaded scene exist, before the first hook runs.
    Event<Scene&> OnSceneBuilt;
    // After the creation hooks of a scene from a file, before its start hooks.
    Event<Scene&> OnSceneLoaded;
    // Before its objects go.
    Event<Scene&> OnSceneUnloading;
    // Objects that outlive the scenes they came with move to a scene that is never unloaded.
    void Keep(SceneObject& root);
    void MoveToScene(SceneObject& root, Scene& scene);

    SceneObject& Create(std::string name, SceneObject* parent = nullptr);
    // The copy's inner references point into itself; it has the original's exact name and, without a parent, lies at
    // the original's own place at the root of the active scene. Copying a template gives an object that lives.
    SceneObject& Copy(const SceneObject& original, SceneObject* parent = nullptr);
    // The copy's counterpart of a component: Path& path = stage.Copy(*pathPrefab);
    template <typename T>
    requires std::is_base_of_v<Component, T> T& Copy(const T& component, SceneObject* parent = nullptr) {
        return static_cast<T&>(CopyOf(component, parent));
    }
    // Destroys objects that have not lived yet, and frees them at once: no hook of theirs ran, so nobody still works with them.
    void DestroyUnborn(std::span<SceneObject* const> objects);
    // Turns a tree into a template: it leaves its scene and never runs.
    SceneObject& MakeTemplate(SceneObject& root);
    // A template made from nothing. What is created and added below it stays silent too.
    SceneObject& CreateTemplate(std::string name);
    // For loading: moves templates into the scene, runs their builders, raises OnSceneBuilt, lets installers bind services
    // and injects them, and then runs the hooks of all of them together.
    void Wake(Scene& scene, std::span<SceneObject* const> roots);

    // In all loaded scenes, scene by scene, depth first. By name and tag: active objects only.
    SceneObject* Find(std::string_view name) const;
    SceneObject* FindWithTag(std::string_view tag) const;
    std::vector<SceneObject*> FindAllWithTag(std::string_view tag) const;
    template <typename T>
    T* FindFirst(bool includeInactive = false) const {
        return static_cast<T*>(FindComponent(CastOf<T>(), includeInactive));
    }
    template <typename T>
    std::vector<T*> FindAll(bool includeInactive = false) const {
        std::vector<void*> found;
        CollectComponents(CastOf<T>(), includeInactive, found);
        std::vector<T*> result(found.size());
        for (size_t i = 0; i < found.size(); ++i) result[i] = static_cast<T*>(found[i]);
        return result;
    }

    // The parts of a frame, in this order. `Frame` runs them all, for stages without entities.
    void BeginFrame(float realSeconds);
    void RunSteps();  // due start hooks, then each owed fixed step; `AfterStep` moves physics
    void RunFrame();  // due start hooks, per-frame hooks, routines whose wait is over
    void RunLateFrame();
    void RunDrawing();  // raises `OnDrawing`
    void EndFrame();    // end-of-frame routines, deferred destruction
    void Frame(float realSeconds = 1 / 60.0f);
    std::function<void(float step)> AfterStep;
    // Around a frame's steps, also when it has none. The second tells how much of the next step has passed, 0 to 1.
    Event<> OnStepsBegin;
    Event<float> OnStepsEnd;
    Event<> OnDrawing;  // everything stands where this frame shows it

private:
    friend class SceneObject;
    friend class Component;
    friend class Assets;
    friend class ContentFile;
    friend void Destroy(Object* target);
    friend void DestroyNow(Object* target);
    void CheckPeer() const;
    SceneObject& Place(SceneObject& copy, const SceneObject& original, SceneObject* parent);
    Component& CopyOf(const Component& component, SceneObject* parent);
    void* FindComponent(const ComponentCast& kind, bool includeInactive) const;
    void CollectComponents(const ComponentCast& kind, bool includeInactive, std::vector<void*>& found) const;

    struct Inside;
    std::unique_ptr<Inside> inside_;
    uint32_t id_;
};

}  // namespace engine
