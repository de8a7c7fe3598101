#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "engine/scene/PointerList.h"
#include "engine/scene/TypeInfo.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Scene;
class Stage;

// A node of the scene graph: a name, a transform, children, and the components that give it behaviour. Angles are degrees and
// lengths metres, in world space unless the name says local.
class SceneObject final : public Object {
public:
    const std::string& Name() const { return *name_; }
    void SetName(std::string name);
    const std::string& Tag() const { return *tag_; }
    void SetTag(const std::string& tag);
    int Layer() const { return layer_; }  // a physics layer, see engine/scene/Layers.h
    void SetLayer(int layer);
    Scene* GetScene() const { return scene_; }
    Stage& GetStage() const;
    bool IsTemplate() const { return !scene_; }  // it, or the tree it lies in, is there to be copied and never runs

    // Its own flag, and whether its parents let it be active.
    bool IsActive() const { return active_; }
    bool IsActiveInHierarchy() const { return activeInHierarchy_; }
    void SetActive(bool active);

    Vec3 Position() const;
    void SetPosition(const Vec3& position);
    Quat Rotation() const;
    void SetRotation(const Quat& rotation);
    void SetPositionAndRotation(const Vec3& position, const Quat& rotation);
    Vec3 EulerAngles() const { return ToEuler(Rotation()); }
    const Vec3& LocalPosition() const { return localPosition_; }
    void SetLocalPosition(const Vec3& position);
    const Quat& LocalRotation() const { return localRotation_; }
    void SetLocalRotation(const Quat& rotation);
    const Vec3& LocalScale() const { return localScale_; }
    void SetLocalScale(const Vec3& scale);
    Vec3 Scale() const;  // in the world, along the object's own axes
    Vec3 Forward() const { return Rotation() * engine::Forward; }
    Vec3 Right() const { return Rotation() * engine::Right; }
    Vec3 Up() const { return Rotation() * engine::Up; }
    Mat4 LocalToWorld() const;
    Vec3 ToWorld(const Vec3& localPoint) const;
    Vec3 ToLocal(const Vec3& worldPoint) const;
    void WatchPlace();  // from now on its components hear `OnPlaceChanged` and `OnActivityChanged`
    // For parallel loops, in which each thread moves objects of its own. Nobody hears of it until the main thread calls
    // `ReportMove` on the object, or on one above it.
    void MoveSilently(const Vec3& localPosition, const Quat& localRotation, const Vec3& localScale) {
        localPosition_ = localPosition, localRotation_ = localRotation, localScale_ = localScale;
    }
    void ReportMove() { PlaceChanged(); }

    SceneObject* Parent() const { return parent_; }
    SceneObject& Root() const;  // the topmost one above it, or itself
    // Null puts it at the root of its scene. A parent below itself is refused.
    void SetParent(SceneObject* parent, bool keepWorldPlace = true);
    // A view: copy it before a loop that adds or removes children.
    std::span<SceneObject* const> Children() const { return children_; }
    int ChildCount() const { return static_cast<int>(children_.size()); }
    SceneObject* Child(int index) const;
    SceneObject* FindChild(std::string_view path) const;  // "a/b": a direct child's direct child
    SceneObject* FindBelow(std::string_view path) const;  // the same, but the path may begin at any depth
    int SiblingIndex() const;
    void SetSiblingIndex(int index);
    bool IsBelow(const SceneObject& ancestor) const;  // the object itself does not count

    // Adding runs the creation hook before it returns, when the object is active.
    template <typename T>
    T& Add() {
        return static_cast<T&>(AddComponent(TypeInfo::Of<T>()));
    }
    Component& AddComponent(const TypeInfo& type);
    std::span<Component* const> Components() const { return components_; }

    // T may be a component type, one of its bases, or an interface. Results come in the order of components, depth first.
    template <typename T>
    T* Get() const {
        return static_cast<T*>(FindComponent(CastOf<T>()));
    }
    template <typename T>
    std::vector<T*> GetAll() const {
        return Collect<T>(Where::Self, true);
    }
    // The object itself counts. Without `includeInactive`, trees below inactive objects are left out.
    template <typename T>
    T* GetInChildren(bool includeInactive = false) const {
        return static_cast<T*>(FindInChildren(CastOf<T>(), includeInactive));
    }
    template <typename T>
    std::vector<T*> GetAllInChildren(bool includeInactive = false) const {
        return Collect<T>(Where::Below, includeInactive);
    }
    template <typename T>
    T* GetInParents(bool includeInactive = false) const {
        return static_cast<T*>(FindInParents(CastOf<T>(), includeInactive));
    }

private:
    friend class Stage;
    friend class Component;
    friend class ContentFile;
    enum class Where : uint8_t { Self, Below };

    explicit SceneObject(const std::string* name);
    static const std::string* Shared(std::string text);  // the one that all equal texts share, for good
    ~SceneObject() override;

    void* FindComponent(const ComponentCast& kind) const;
    void* FindInChildren(const ComponentCast& kind, bool includeInactive) const;
    void* FindInParents(const ComponentCast& kind, bool includeInactive) const;
    void CollectComponents(const ComponentCast& kind, Where where, bool includeInactive, std::vector<void*>& found) const;
    template <typename T>
    std::vector<T*> Collect(Where where, bool includeInactive) const {
        std::vector<void*> found;
        CollectComponents(CastOf<T>(), where, includeInactive, found);
        std::vector<T*> result(found.size());
        for (size_t i = 0; i < found.size(); ++i) result[i] = static_cast<T*>(found[i]);
        return result;
    }

    Component& Attach(const TypeInfo& type);  // a new component, silently
    PointerList<SceneObject>& Siblings() const;
    void LinkTo(SceneObject* parent, Scene* scene);  // at the end of their lists
    void Unlink();
    void SetSceneBelow(Scene* scene);
    bool IsLeaving() const;  // it, or something above it, is being destroyed or gone
    // After every change of its place or layer, also when it got another parent.
    void PlaceChanged() {
        if (placeWatched_) [[unlikely]]
            ReportPlace();
    }
    void ReportPlace();
    void ReportActivity(Component& component) const {
        if (placeWatched_) component.OnActivityChanged();
    }

    bool active_ : 1 = true;
    bool activeInHierarchy_ : 1 = true;
    bool dying_ : 1 = false;         // being destroyed, or already gone
    bool placeWatched_ : 1 = false;  // it, or something below it
    bool marked_ : 1 = false;        // during a lookup: it or something below it is a find
    int16_t layer_ = 0;
    int contentId_ = 0;                 // in the file that it was loaded from
    mutable uint32_t siblingHint_ = 0;  // where it was last seen among its siblings
    Scene* scene_ = nullptr;            // none for templates
    SceneObject* parent_ = nullptr;
    const std::string* tag_;  // this and the name are shared texts: a city has millions of objects
    const std::string* name_;
    PointerList<SceneObject> children_;
    PointerList<Component> components_;
    Vec3 localPosition_{0, 0, 0};
    Quat localRotation_{1, 0, 0, 0};
    Vec3 localScale_{1, 1, 1};
};

template <typename T>
void* detail::CastTo<T>::Cast(Component* component) {
    return dynamic_cast<T*>(component);
}

// At the end of the frame; the object and all below it. Destroying twice is destroying once.
void Destroy(Object* target);
// Before the call returns.
void DestroyNow(Object* target);

}  // namespace engine
