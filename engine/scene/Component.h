#pragma once

#include "engine/scene/Object.h"
#include "engine/scene/Routine.h"

#include <string>

namespace engine {

class Collider;
class SceneObject;
class Stage;
struct Contact;
struct TypeInfo;
template <typename T>
class FieldList;

// A part of a scene object that gives it behaviour or data. Derive from it, and name it in its .cpp:
//
//     COMPONENT(HealthAuthoring) { field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000); }
//
// The hooks run only for types that override them, and only while the stage plays.
class Component : public Object {
public:
    // Inside the call that creates or first activates the object.
    virtual void OnCreate() {}
    // Whenever component and object become active or stop being so, parents first.
    virtual void OnEnable() {}
    virtual void OnDisable() {}
    // Once, before the first frame or step, never inside the creating call.
    virtual void OnStart() {}
    virtual void OnStep() {}  // each fixed step of physics
    virtual void OnFrame() {}
    virtual void OnLateFrame() {}  // after the entities' simulation
    virtual void OnDestroy() {}
    // After a step of physics, on the object of a collider and on that of its body. See engine/physics/Contact.h.
    virtual void OnContactEnter(const Contact&) {}
    virtual void OnContactStay(const Contact&) {}
    virtual void OnContactExit(const Contact&) {}
    // The same where one of the two colliders is a trigger. Both sides hear of the other one.
    virtual void OnTriggerEnter(Collider&) {}
    virtual void OnTriggerStay(Collider&) {}
    virtual void OnTriggerExit(Collider&) {}
    // Tools call it after they changed fields while the game does not run.
    virtual void OnValidate() {}
    // Once when it came to its object. Then, while the object is watched (SceneObject::WatchPlace), whenever that moved,
    // turned, was scaled or laid on another layer. At once and in every mode: take note here, and act later.
    virtual void OnPlaceChanged() {}
    // In the same way whenever `IsActiveAndEnabled` may have changed, also when the component is being destroyed.
    virtual void OnActivityChanged() {}

    SceneObject& Owner() const { return *owner_; }
    Stage& GetStage() const;
    const TypeInfo& Type() const { return *type_; }
    const std::string& Name() const;  // the object's

    bool Enabled() const { return enabled_; }
    void SetEnabled(bool enabled);
    bool IsActiveAndEnabled() const;

    // Runs to its first wait inside this call. Ends with the component, or when the object is deactivated.
    RoutineHandle StartRoutine(Routine routine);
    void StopRoutines();

private:
    friend class SceneObject;
    friend class Stage;
    friend class ContentFile;
    bool enabled_ : 1 = true;
    bool created_ : 1 = false;
    bool started_ : 1 = false;
    bool running_ : 1 = false;  // between OnEnable and OnDisable
    bool dying_ : 1 = false;
    bool listed_ : 1 = false;  // the stage calls its frame and step hooks
    bool hasRoutines_ : 1 = false;
    bool injected_ : 1 = false;
    bool hasParts_ : 1 = false;  // see TypeInfo::MakeParts
    static constexpr uint32_t NotLiving = ~0u;
    uint32_t livingIndex_ = NotLiving;  // in TypeInfo::Living
    SceneObject* owner_ = nullptr;
    const TypeInfo* type_ = nullptr;
};

}  // namespace engine
