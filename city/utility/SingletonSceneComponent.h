#pragma once

#include "city/City.h"
#include "engine/base/Peer.h"
#include "engine/scene/Component.h"
#include "engine/scene/TypeInfo.h"

#include <vector>

namespace city {

namespace detail {

// The living copies of one service type, first come first. The first one is the instance; when it goes, the next takes
// over.
class SingletonCopies {
public:
    void Add(Component& copy);
    void Remove(Component& copy);
    // Makes one under "AutoSingletons" when there is none; but not again once the last copy of this stage is gone: who
    // still asks while a game shuts down must not bring its services back.
    Component* Get(const TypeInfo* create);

private:
    void DropGone();

    std::vector<Ref<Component>> copies_;
    bool released_ = false;
    uint32_t stage_ = 0;
};

}  // namespace detail

// Base of services of which one copy speaks for all:
//
//     class SoundManager : public SingletonSceneComponent<SoundManager> { ... };
//     SoundManager::Instance()->Play(...);
//
// Derived hooks call those of the base first.
template <typename T>
class SingletonSceneComponent : public Component {
public:
    // Made on demand; none once the last copy was destroyed.
    static T* Instance() { return static_cast<T*>(Copies().Get(&TypeInfo::Of<T>())); }
    static T* InstanceIfExist() { return static_cast<T*>(Copies().Get(nullptr)); }

    // Whether this copy may become the instance.
    virtual bool IsSingletonObject() const { return true; }
    void OnCreate() override {
        if (IsSingletonObject()) Copies().Add(*this);
    }
    void OnDestroy() override {
        if (IsSingletonObject()) Copies().Remove(*this);
    }

private:
    static detail::SingletonCopies& Copies() {
        static PerPeer<detail::SingletonCopies> copies;
        return *copies;
    }
};

}  // namespace city
