#pragma once

#include "engine/base/TypeName.h"

#include <cstdint>
#include <stdexcept>
#include <type_traits>

namespace engine {

class Object;

namespace detail {

// The generational slot of one object. Its version is odd while the object lives, and never the same for two objects, so a
// reference to a destroyed object reads as none.
struct ObjectSlot {
    uint32_t Version = 0;
    union {
        uint32_t Peer = 0;  // its number, while the object exists
        uint32_t NextFree;
    };
};
extern ObjectSlot* objectSlots;

void CheckPeerOfSlot(uint32_t slot);
[[noreturn]] void ThrowNone(std::string_view type);

}  // namespace detail

// Thrown when a reference that reads as none is followed. Hooks, routines and systems log it, and the game goes on.
struct NoneReference : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The base of all that content can refer to: scene objects, components, settings assets.
class Object {
public:
    Object();
    virtual ~Object();
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // Unique among living objects; never 0. Log lines name objects by their PathInScene.
    int InstanceId() const { return static_cast<int>(slot_) + 1; }
    // Builds with checks throw when the object belongs to another peer than the current one.
    void CheckPeer() const {
#if CITY_CHECKS
        detail::CheckPeerOfSlot(slot_);
#endif
    }

private:
    template <typename T>
    friend class Ref;
    friend class Stage;
    friend class SceneObject;
    bool IsForgotten() const { return detail::objectSlots[slot_].Version % 2 == 0; }
    void Forget();  // all references read as none from now on, also new ones
    uint32_t slot_;
};

// A weak reference. What it points to may be destroyed at any time and then reads as none.
// Plain bytes: it may also lie in records of entities, where only the main thread follows it.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* target) {
        if (const Object* object = AsObject(target); object && !object->IsForgotten()) {
            object->CheckPeer();
            target_ = target;
            slot_ = object->slot_;
            version_ = detail::objectSlots[slot_].Version;
        }
    }
    Ref(T& target) : Ref(&target) {}
    template <typename U>
    requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other) : Ref(other.Get()) {}

    T* Get() const {
        if (!target_ || detail::objectSlots[slot_].Version != version_) return nullptr;
#if CITY_CHECKS
        detail::CheckPeerOfSlot(slot_);
#endif
        return target_;
    }
    // Both throw NoneReference when it reads as none.
    T* operator->() const { return &**this; }
    T& operator*() const {
        T* target = Get();
        if (!target) detail::ThrowNone(TypeName<T>);
        return *target;
    }
    explicit operator bool() const { return Get() != nullptr; }

    friend bool operator==(const Ref& a, const Ref& b) { return a.Get() == b.Get(); }
    friend bool operator==(const Ref& a, const T* b) { return a.Get() == b; }
    friend bool operator==(const Ref& a, std::nullptr_t) { return a.Get() == nullptr; }

private:
    static const Object* AsObject(T* target) {
        if constexpr (std::is_base_of_v<Object, T>) return target;
        else return dynamic_cast<const Object*>(target);  // an interface of some object
    }

    T* target_ = nullptr;
    uint32_t slot_ = 0;
    uint32_t version_ = 0;
};

}  // namespace engine
