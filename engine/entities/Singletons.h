#pragma once

#include "engine/entities/EntityManager.h"
#include "engine/entities/RecordRef.h"

// A system declares the singletons that it reads as members. One line both requires and reads a singleton:
//
//     Singleton<PathGraph> graph_;                                // the system updates only while there is one
//     Setting<TrafficApproachConfigReference> config_;            // the same for a holder: config_-> is its record
//     MaybeSetting<TrafficParkingConfigReference> parking_;       // may be missing: if (parking_) ...
//
// They can be read in OnStartRunning and OnUpdate, also from parallel loops, and are empty outside these hooks.
namespace engine {

struct SystemSlot;

namespace detail {

// Binds to the system that is being constructed.
class SingletonMember {
public:
    SingletonMember(const SingletonMember&) = delete;

protected:
    SingletonMember(const ComponentType& type, bool isRequired);
    ~SingletonMember() = default;

private:
    friend struct engine::SystemSlot;
    virtual void Fetch(const EntityManager& entities) = 0;
    virtual void Release() = 0;
};

template <typename T, bool IsRequired>
class SingletonOf final : SingletonMember {
public:
    SingletonOf() : SingletonMember(TypeOf<T>(), IsRequired) {}

    explicit operator bool() const { return static_cast<bool>(carrier_); }
    Entity Carrier() const { return carrier_; }
    // Looked up by its entity each time, because a structural change may have moved it.
    const T& operator*() const { return entities_->template Get<T>(carrier_); }
    const T* operator->() const { return &**this; }

private:
    void Fetch(const EntityManager& entities) override {
        entities_ = &entities;
        carrier_ = entities.TrySingleEntity(TypeOf<T>());
    }
    void Release() override { carrier_ = {}; }

    const EntityManager* entities_ = nullptr;
    Entity carrier_;
};

template <typename Holder>
auto RecordIn(const Holder& holder) {
    const auto& [record] = holder;
    return record;
}

// The record stays the same for the whole update, even if it is rebuilt meanwhile.
template <typename Holder, bool IsRequired>
class SettingOf final : SingletonMember {
public:
    SettingOf() : SingletonMember(TypeOf<Holder>(), IsRequired) {}

    explicit operator bool() const { return static_cast<bool>(record_); }
    const auto* Get() const { return record_.Get(); }  // null when it is missing
    const auto& operator*() const { return *record_; }
    const auto* operator->() const { return record_.Get(); }

private:
    void Fetch(const EntityManager& entities) override {
        if (const Holder* holder = entities.TrySingle<Holder>()) record_ = RecordIn(*holder);
    }
    void Release() override { record_ = {}; }

    decltype(RecordIn(std::declval<Holder>())) record_;
};

}  // namespace detail

template <typename T>
using Singleton = detail::SingletonOf<T, true>;
template <typename T>
using MaybeSingleton = detail::SingletonOf<T, false>;

// Holder: a component whose one field is a RecordRef.
template <typename Holder>
using Setting = detail::SettingOf<Holder, true>;
template <typename Holder>
using MaybeSetting = detail::SettingOf<Holder, false>;

}  // namespace engine
